// @vitest-environment happy-dom
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'

interface Sent {
  method: string
  path: string
  user: string | null
  body: Record<string, unknown>
}
type Answer = { status: number; body?: unknown } | 'lost'

const toasts = vi.hoisted(() => [] as string[])
vi.mock('@/ui/toast', () => ({
  tavrinToast: async (message: string, colour: string) => void toasts.push(`${colour}: ${message}`),
}))
const notices = vi.hoisted(() => [] as string[])
vi.mock('@/services/callNotifier', () => ({ callNotifier: async (name: string) => void notices.push(name) }))

let sent: Sent[]
/** Answers the next writes in turn; then all succeed. */
let answers: Answer[]
let held: Promise<void> | undefined
let serverStatus: string
let isAccountOff = false

const fileOf = (id: number) => ({
  alert: {
    id,
    status: serverStatus,
    ...(serverStatus === 'CLOSED' && { close_category: 'RESOLVED', close_reason_text: 'Recovered' }),
    routed_to_level: 'DISTRICT',
    alert_code: `A-${id}`,
  },
  timeline: [{ id: 1, summary: 'Raised' }],
  blockers: [{ id: 31 }, { id: 32 }],
  permissions: { can_close: true },
})

async function answer(address: string, { method = 'GET', body }: RequestInit = {}) {
  const { pathname, searchParams } = new URL(address, 'http://server')
  const path = pathname.replace('/api', '')
  if (method === 'GET') {
    const id = Number(path.split('/')[2])
    if (isAccountOff) return new Response('{"success":false}', { status: 401 })
    return new Response(JSON.stringify({ success: true, data: fileOf(id) }))
  }
  const asked = { method, path, user: searchParams.get('user_id'), body: JSON.parse(String(body)) }
  sent.push(asked)
  await held
  const next = answers.shift() ?? { status: 200, body: { success: true, data: { id: 77 } } }
  if (next === 'lost') throw new TypeError('Failed to fetch')
  return new Response(typeof next.body === 'string' ? next.body : JSON.stringify(next.body ?? {}), {
    status: next.status,
  })
}

const signIn = (id: number, role_key = 'DISTRICT_SUPERVISOR') =>
  sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id, role_key, district_code: 'Lakeside' }))

const setOnline = (onLine: boolean) => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(onLine)
  window.dispatchEvent(new Event(onLine ? 'online' : 'offline'))
}

/** The application as after a start: what it held in memory is gone. */
async function startPage() {
  vi.resetModules()
  const { openAlert } = await import('./openAlert')
  const { flushAlertOutbox, startAlertOutbox } = await import('@/sync/alerts/alertOutbox')
  const { refusedWrites } = await import('@/sync/alerts/alertQueue')
  startAlertOutbox()
  return { openAlert, flushAlertOutbox, refusedWrites }
}
const settle = () => vi.advanceTimersByTimeAsync(0)

// Read once before the clock runs: on a busy machine that alone takes seconds.
beforeAll(() => import('./openAlert'), 60_000)
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00Z') })
  localStorage.clear()
  sent = []
  answers = []
  held = undefined
  toasts.length = 0
  notices.length = 0
  serverStatus = 'ACKNOWLEDGED'
  vi.stubGlobal('fetch', answer)
  setOnline(true)
  signIn(3)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The device's small storage takes only what fits. */
function limitStorage(fits: (key: string) => boolean): void {
  const storage = localStorage
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.getItem(key),
    removeItem: (key: string) => storage.removeItem(key),
    setItem(key: string, text: string) {
      if (!fits(key)) throw new Error('QuotaExceededError')
      storage.setItem(key, text)
    },
  })
}

const refusal = (status: number, message: string, code?: string) => ({
  status,
  body: { success: false, message, error: { code, blockers: [{ id: 31 }] } },
})
const IN_SYNC = 'success: Alert was already closed — your device is now in sync.'
const RETRYING = 'warning: Server unavailable — queued. Retrying in background.'

it.each([
  ['taken', { status: 200, body: { success: true } }, { ok: true }, 'success: Alert closed.', 0, true],
  ['refused in a 200', refusal(200, 'Not now'), { ok: false }, 'danger: Not now', 0, false],
  ['the Wi-Fi log-in page', { status: 200, body: '<html>' }, { ok: true, queued: true }, RETRYING, 1, true],
  ['one that forbids', { status: 403, body: '<html>' }, { ok: true, queued: true }, RETRYING, 1, true],
  ['blocked', refusal(409, 'Cannot be closed yet', 'BLOCKS_CLOSURE'), { blocked: true }, undefined, 0, false],
  ['closed before', refusal(409, 'Alert already CLOSED.'), { ok: true }, IN_SYNC, 0, true],
  ['changed meanwhile', refusal(409, 'Taken over'), { conflict: true }, 'warning: Taken over', 0, false],
  ['too many', refusal(429, 'Slow down'), { ok: false }, 'danger: Slow down', 0, false],
  ['server down', { status: 503 }, { ok: true, queued: true }, RETRYING, 1, true],
  ['no answer', 'lost' as const, { ok: true, queued: true }, RETRYING, 1, true],
])('closes an alert: %s', async (_, given, result, toast, queued, isNotified) => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  await alert.loadCaseFile()
  answers = [given]
  expect(await alert.close({ close_category: 'RESOLVED' })).toMatchObject(result)
  expect(toasts).toEqual(toast ? [toast] : [])
  expect(alert.queuedForThisAlert).toBe(queued)
  expect(notices).toEqual(isNotified ? ['notifyClosed'] : [])
  if (!queued) await settle()
  expect(alert.caseFile?.alert?.status).toBe(queued ? 'CLOSED' : 'ACKNOWLEDGED')
})

it('does not take a refused reopening or comment for a done one', async () => {
  const { openAlert } = await startPage()
  answers = [refusal(409, 'Only closed alerts can be reopened'), refusal(409, 'This alert is closed.')]
  expect(await openAlert(42).reopen('New symptoms')).toMatchObject({ ok: false, conflict: true })
  expect(await openAlert(42).postComment('Isolated')).toMatchObject({ ok: false, conflict: true })
  expect(notices).toEqual([])
})

it('shows offline work at once and sends it in order, as whoever did it', async () => {
  serverStatus = 'OPEN'
  const first = await startPage()
  const alert = first.openAlert(42)
  await alert.loadCaseFile()
  setOnline(false)
  await alert.acknowledge()
  await alert.postComment('On my way')
  expect(alert.caseFile?.alert).toMatchObject({ status: 'ACKNOWLEDGED', acknowledged_by_user_id: 3 })
  expect(alert.timeline[0]).toMatchObject({ pending: true, summary: 'Alert acknowledged' })
  expect([alert.queuedForThisAlert, sent.length]).toEqual([2, 0])

  signIn(9)
  const later = await startPage()
  const other = later.openAlert(7)
  expect([other.outboxPending, other.queuedForThisAlert]).toEqual([2, 0])
  setOnline(true)
  await later.flushAlertOutbox()
  expect(sent.map(({ path, user, body }) => [path, user, body.actor_user_id])).toEqual([
    ['/alerts/42/acknowledge', '3', 3],
    ['/alerts/42/comments', '3', 3],
  ])
  expect(other.outboxPending).toBe(0)
})

it('repeats a write after a lost answer or a closed page', async () => {
  const { openAlert } = await startPage()
  answers = ['lost']
  await openAlert(42).escalate({ to_level: 'PHEOC', reason: 'Cluster' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(sent).toHaveLength(2)
  expect(sent[1]).toEqual(sent[0])

  held = new Promise(() => {})
  void openAlert(42).postComment('On my way')
  await settle()
  held = undefined
  const later = await startPage()
  await later.flushAlertOutbox()
  expect(sent).toHaveLength(4)
  expect(sent[3]).toEqual(sent[2])
})

it('does not close an alert twice after a lost answer: somebody may just have reopened it', async () => {
  const { openAlert, flushAlertOutbox } = await startPage()
  answers = ['lost']
  await openAlert(42).close({ close_category: 'RESOLVED', close_note: 'Recovered' })
  serverStatus = 'CLOSED'
  expect(await flushAlertOutbox()).toMatchObject({ sent: 1, queued: 0 })
  expect(sent).toHaveLength(1)
})

it('calls a closing that comes again refused only when it has seen who closed the alert', async () => {
  const { openAlert, flushAlertOutbox, refusedWrites } = await startPage()
  const closedAlready = refusal(409, 'Alert already closed.')
  answers = ['lost', closedAlready, closedAlready]
  await openAlert(42).close({ close_category: 'RESOLVED', close_note: 'At home' })
  serverStatus = 'CLOSED'
  // The network goes with the refusal.
  vi.stubGlobal('fetch', (address: string, request: RequestInit) =>
    request.method === 'GET' && sent.length > 1
      ? Promise.reject(new TypeError('Failed to fetch'))
      : answer(address, request),
  )
  expect(await flushAlertOutbox()).toMatchObject({ queued: 1 })
  vi.stubGlobal('fetch', answer)
  expect(await flushAlertOutbox()).toMatchObject({ sent: 1 })
  expect(refusedWrites.value).toEqual([])
})

it('keeps a closing and its outcome before either is answered, and sends the outcome first', async () => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  await alert.loadCaseFile()
  const outcome = { clinical_outcome: 'DECEASED', source: 'WIZARD' }
  held = new Promise(() => {})
  void alert.close({ close_category: 'DECEASED' }, outcome)
  await settle()
  held = undefined
  const later = await startPage()
  // An outcome that is refused for its own sake does not keep the alert open.
  answers = [refusal(422, 'No such code')]
  await later.flushAlertOutbox()
  expect(sent.slice(1).map(({ path }) => path)).toEqual(['/alerts/42/case-outcome', '/alerts/42/close'])
  expect(later.refusedWrites.value.map(({ kind }) => kind)).toEqual(['outcome.record'])
})

it.each(['without a network', 'while the server is down'])(
  'says once that a closing and its outcome wait: %s',
  async (when) => {
    const { openAlert } = await startPage()
    const alert = openAlert(42)
    await alert.loadCaseFile()
    if (when === 'without a network') setOnline(false)
    answers = [{ status: 503 }, { status: 503 }]
    await alert.close({ close_category: 'DECEASED' }, { clinical_outcome: 'DECEASED' })
    await settle()
    expect(toasts).toHaveLength(1)
    expect(alert.queuedForThisAlert).toBe(2)
  },
)

it('sends what waits for an alert before anything newer', async () => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  answers = [{ status: 503 }, { status: 503 }]
  await alert.recordOutcome({ case_classification: 'CONFIRMED' })
  expect(await alert.close()).toMatchObject({ queued: true })
  await alert.reopen('Too early')
  expect(sent.map(({ path }) => path.split('/').at(-1))).toEqual([
    'case-outcome',
    'case-outcome',
    'case-outcome',
    'close',
    'reopen',
  ])
  expect(alert.outboxPending).toBe(0)
})

it('holds up what was done to an alert later while an earlier change is undecided', async () => {
  const { openAlert, flushAlertOutbox } = await startPage()
  setOnline(false)
  await openAlert(42).close()
  await openAlert(42).reopen('Too early')
  await openAlert(7).acknowledge()
  setOnline(true)
  answers = [{ status: 503 }]
  expect(await flushAlertOutbox()).toEqual({ sent: 1, failed: 1, queued: 2 })
  await flushAlertOutbox()
  expect(sent.map(({ path }) => path)).toEqual([
    '/alerts/42/close',
    '/alerts/7/acknowledge',
    '/alerts/42/close',
    '/alerts/42/reopen',
  ])
})

it('sends a comment before a later closing, unless the server fails at it again and again', async () => {
  const { openAlert, flushAlertOutbox } = await startPage()
  setOnline(false)
  await openAlert(42).postComment('Isolated')
  await openAlert(42).close()
  await openAlert(7).postComment('🤒')
  await openAlert(7).close()
  await openAlert(9).addFollowup({ action_label: 'Trace', blocks_closure: true })
  await openAlert(9).acknowledge()
  await openAlert(9).close()
  setOnline(true)
  const failure = { status: 500 }
  const taken = { status: 200 }
  answers = [failure, failure, failure, taken, taken, failure, taken, failure, taken]
  await flushAlertOutbox()
  await flushAlertOutbox()
  expect(sent.map(({ path }) => path)).toEqual([
    '/alerts/42/comments',
    '/alerts/7/comments',
    '/alerts/9/followups',
    '/alerts/42/comments',
    '/alerts/42/close',
    '/alerts/7/comments',
    '/alerts/7/close',
    // It is to hold the alert open: only the closing waits for it.
    '/alerts/9/followups',
    '/alerts/9/acknowledge',
  ])
})

it('keeps what an officer did until his account, switched off meanwhile, is on again', async () => {
  setOnline(false)
  const { openAlert, flushAlertOutbox } = await startPage()
  await openAlert(42).acknowledge()
  setOnline(true)
  answers = [refusal(401, 'No active account has this user id.')]
  isAccountOff = true
  expect(await flushAlertOutbox()).toMatchObject({ sent: 0, queued: 1 })
  isAccountOff = false
  expect(await flushAlertOutbox()).toMatchObject({ sent: 1, queued: 0 })
})

it('tries again ever more slowly, until the server has judged', async () => {
  const { openAlert, refusedWrites } = await startPage()
  const alert = openAlert(42)
  const times: number[] = []
  const start = Date.now()
  answers = Array.from({ length: 8 }, () => ({ status: 503 }))
  await alert.close()
  while (sent.length < 8) {
    const before = sent.length
    while (sent.length === before) await vi.advanceTimersByTimeAsync(1000)
    times.push((Date.now() - start) / 1000)
  }
  expect(times).toEqual([2, 6, 14, 30, 62, 122, 182])
  answers = [refusal(429, 'Slow down'), refusal(409, 'Cannot be closed yet', 'BLOCKS_CLOSURE')]
  await vi.advanceTimersByTimeAsync(60_000)
  expect([alert.outboxPending, refusedWrites.value]).toEqual([1, []])
  await vi.advanceTimersByTimeAsync(600_000)
  expect(sent).toHaveLength(10)
  expect([alert.outboxPending, refusedWrites.value[0]?.reason]).toEqual([0, 'Cannot be closed yet'])
})

it('does not wait for the changes to other alerts', async () => {
  const { openAlert, flushAlertOutbox } = await startPage()
  setOnline(false)
  await openAlert(42).acknowledge()
  setOnline(true)
  held = new Promise(() => {})
  void flushAlertOutbox()
  await settle()
  held = undefined
  expect(await openAlert(7).escalate({ to_level: 'PHEOC', reason: 'Cluster' })).toMatchObject({ ok: true })
  expect(sent.map(({ path }) => path)).toEqual(['/alerts/42/acknowledge', '/alerts/7/escalate'])
})

it('shows a case file without a network only to the officer who has seen it', async () => {
  const { openAlert } = await startPage()
  await openAlert(42).loadCaseFile()
  setOnline(false)
  const again = openAlert(42)
  await again.loadCaseFile()
  expect([again.isStale, again.caseFile?.alert?.id]).toEqual([true, 42])
  signIn(3, 'POE_SECONDARY')
  expect(await openAlert(42).loadCaseFile()).toBeNull()
})

it('keeps the good copy when the server answers without a case file', async () => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  await alert.loadCaseFile()
  vi.stubGlobal('fetch', async () => new Response('{"success":true}'))
  await alert.loadCaseFile()
  expect([alert.isStale, alert.caseFile?.alert?.id, alert.lastError]).toEqual([true, 42, null])
  const unknown = openAlert(43)
  await unknown.loadCaseFile()
  expect(unknown.lastError?.message).toBe('Could not load case file.')
})

it('makes room for waiting writes among the cached case files', async () => {
  const { openAlert } = await startPage()
  for (let id = 1; id <= 26; id += 1) await openAlert(id).loadCaseFile()
  expect(localStorage.getItem('AWR_CACHE_1')).toBeNull()
  limitStorage((key) => key !== 'ALERT_OUTBOX_V1' || !localStorage.getItem('AWR_CACHE_2'))
  setOnline(false)
  await openAlert(26).close()
  const later = await startPage()
  setOnline(true)
  await later.flushAlertOutbox()
  expect(sent.map(({ path }) => path)).toEqual(['/alerts/26/close'])
})

it('says so where a change can neither be sent nor kept', async () => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  await alert.loadCaseFile()
  limitStorage(() => false)
  answers = [{ status: 503 }]
  expect(await alert.escalate({ to_level: 'PHEOC', reason: 'Cluster' })).toMatchObject({ ok: false })
  setOnline(false)
  expect(await alert.acknowledge()).toMatchObject({ ok: false })
  expect(toasts).toEqual([expect.stringMatching(/^danger: .*storage/), toasts[0]])
  expect(alert.caseFile?.alert).toMatchObject({ status: 'ACKNOWLEDGED', routed_to_level: 'DISTRICT' })
  expect([alert.outboxPending, notices]).toEqual([0, []])
})

it('counts the resolved blockers', async () => {
  const { openAlert } = await startPage()
  const alert = openAlert(42)
  const resolution = { resolution: 'COMPLETED' as const, reason: 'Seen to by the district' }
  expect(await alert.resolveAllBlockers(resolution)).toEqual({ ok: true, resolved: 0 })
  await alert.loadCaseFile()
  answers = [refusal(422, 'No such follow-up')]
  expect(await alert.resolveAllBlockers(resolution)).toEqual({ ok: true, resolved: 1 })
  expect(toasts.at(-1)).toBe('warning: Resolved 1/2 blockers.')
})
