import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { DAY_MS } from '@/core/durations'
import { openPhone } from '@/testing/phones'
import type { AlertLifecycle } from './alertLifecycle'

/* Two phones work on the same alerts of one server: lost answers, restarts, other officers, closed alerts. */

/** The phone that is in hand, as its network and its page go. */
let inHand = { isOnline: true, page: new EventTarget() }
const send = globalThis.fetch

vi.mock('@/ui/toast', () => ({ tavrinToast: async () => {} }))
vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))

const SUPERVISOR = { id: 3, role_key: 'DISTRICT_SUPERVISOR', full_name: 'Dela Marrick' }
const NATIONAL = { id: 1, role_key: 'NATIONAL_ADMIN' }

const load = async () => ({
  ...(await import('./openAlert')),
  ...(await import('@/sync/alerts/alertOutbox')),
  ...(await import('@/sync/alerts/alertQueue')),
  ...(await import('@/sync/alerts/alertChanges')),
})

async function takePhone(officer: object) {
  const own = { isOnline: true, page: new EventTarget() }
  inHand = own
  const phone = await openPhone(load, officer)
  let opened = await phone(async (modules) => modules)
  /** Does something on this phone. */
  const use = <T>(work: (page: typeof opened) => T | Promise<T>): Promise<T> => {
    inHand = own
    return phone(async () => work(opened))
  }
  return {
    use,
    async open(id: number, uuid?: string) {
      const alert = await use(({ openAlert }) => openAlert(id, uuid))
      await use(() => alert.loadCaseFile())
      return alert
    },
    setOnline(isOnline: boolean) {
      own.isOnline = isOnline
      own.page.dispatchEvent(new Event(isOnline ? 'online' : 'offline'))
    },
    /** The page is opened anew, perhaps by somebody else. */
    restart: (by = officer) =>
      use(async () => {
        for (const area of [localStorage, sessionStorage]) area.setItem('AUTH_DATA', JSON.stringify(by))
        vi.resetModules()
        opened = await load()
      }),
    reconnect() {
      this.setOnline(true)
      return use(({ flushAlertOutbox }) => flushAlertOutbox())
    },
    left: () => opened.unsentAlertChanges(),
    refusals: () => opened.refusedWrites.value.map(({ kind, reason }) => `${kind}: ${reason}`),
  }
}

let dataDir: string
let server: RunningServer
const start = async () => {
  server = await startServer({ dataDir, demoCase: true, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
}

async function ask(method: string, path: string, body?: object, user = NATIONAL.id) {
  const answer = await send(`${server.address}/api${path}?user_id=${user}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify({ user_id: user, actor_user_id: user, ...body }),
  })
  return (await answer.json()).data
}
const caseFile = (id: number) => ask('GET', `/alerts/${id}/case-file`)
const codesOf = async (id: number) =>
  (await caseFile(id)).timeline.map(({ event_code }: { event_code: string }) => event_code).reverse()

async function raise(client_uuid: string): Promise<number> {
  const { id } = await ask('POST', '/alerts', {
    client_uuid,
    secondary_screening_id: 1,
    alert_code: client_uuid,
    risk_level: 'HIGH',
    routed_to_level: 'DISTRICT',
  })
  return id
}
const addBlocker = async (id: number, client_uuid = `f-${id}`): Promise<number> =>
  (
    await ask('POST', `/alerts/${id}/followups`, {
      client_uuid,
      action_label: 'Trace',
      blocks_closure: true,
    })
  ).id

beforeAll(() => {
  vi.stubGlobal('navigator', {
    get onLine() {
      return inHand.isOnline
    },
  })
  vi.stubGlobal('window', {
    addEventListener: (name: string, listener: () => void) => inHand.page.addEventListener(name, listener),
    dispatchEvent: (event: Event) => inHand.page.dispatchEvent(event),
  })
  vi.stubGlobal('fetch', (...request: Parameters<typeof fetch>) =>
    inHand.isOnline ? send(...request) : Promise.reject(new TypeError('Failed to fetch')),
  )
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
beforeEach(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'two-phones-'))
  await start()
})
afterEach(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
afterAll(() => void vi.unstubAllGlobals())

it('sends after a restart what another officer finds on the phone, once, in the name of its author', async () => {
  const id = await raise('one')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.acknowledge())
  await mine.use(() => alert.postComment('On my way'))
  await mine.restart({ id: 6, role_key: 'POE_SECONDARY' })
  expect(mine.left()).toBe(2)

  server.controls!.disturb({ path: `/alerts/${id}/acknowledge`, drop: 'after' })
  await mine.reconnect()
  expect(mine.left()).toBe(2)
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  const { alert: held, comments } = await caseFile(id)
  expect([held.acknowledged_by_user_id, comments.length, comments[0].author_user_id]).toEqual([3, 1, 3])
  expect(await codesOf(id)).toEqual(['ACKNOWLEDGED'])
})

it('does nothing twice whose answer got lost', async () => {
  const id = await raise('unheard')
  const followup = await addBlocker(id)
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  const needless = { resolution: 'NOT_APPLICABLE' as const, reason: 'Nobody sat near him' }
  for (const [path, act] of [
    [`/alerts/${id}/escalate`, () => alert.escalate({ to_level: 'PHEOC', reason: 'Cluster' })],
    [`/alerts/${id}/reassign`, () => alert.reassign({ owner_user_id: 4 })],
    [`/alert-followups/${followup}/resolve-blocker`, () => alert.resolveBlocker(followup, needless)],
    [`/alerts/${id}/case-outcome`, () => alert.recordOutcome({ lab_status: 'POSITIVE' })],
    [`/alerts/${id}/pheic-declare`, () => alert.declarePheic('Second country')],
  ] as const) {
    server.controls!.disturb({ path, drop: 'after' })
    expect(await mine.use(act)).toMatchObject({ queued: true })
    await mine.reconnect()
  }
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect(await codesOf(id)).toEqual([
    'FOLLOWUP_ADDED',
    'ESCALATED',
    'REASSIGNED',
    'FOLLOWUP_NOT_APPLICABLE',
    'CASE_OUTCOME_RECORDED',
    'PHEIC_DECLARED',
  ])
})

it.each([
  [404, undefined],
  [422, undefined],
  [500, undefined],
  [404, '<h1>Not found</h1>'],
  [500, '<h1>Server error</h1>'],
])('sends a change whatever the server says to the look before it: %i %s', async (status, body) => {
  const id = await raise('not shown')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.acknowledge())
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await mine.restart()
  server.controls!.disturb({ path: '/case-file', status, body, times: 99 })
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  server.controls!.reset()
  expect((await caseFile(id)).alert.status).toBe('CLOSED')
})

it('judges by the server alone a closing that came too late, whatever pages come in its place', async () => {
  const [closed, escalated] = [await raise('closed'), await raise('escalated')]
  const mine = await takePhone(SUPERVISOR)
  const alerts = [await mine.open(closed), await mine.open(escalated)]
  mine.setOnline(false)
  for (const alert of alerts) await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await ask('PATCH', `/alerts/${closed}/close`, { close_category: 'RESOLVED' })
  await ask('POST', `/alerts/${escalated}/escalate`, { to_level: 'NATIONAL', reason: 'Bleeding' })
  server.controls!.disturb({ path: `${closed}/case-file`, status: 500, body: '<h1>Error</h1>', times: 99 })
  for (const status of [200, 404])
    server.controls!.disturb({
      path: `${escalated}/case-file`,
      status,
      body: '<h1>Welcome to the airport</h1>',
    })
  await mine.reconnect()
  expect(mine.left()).toBe(1)
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([
    0,
    [expect.stringContaining('escalated meanwhile'), 'close: Alert already closed.'],
  ])
})

it('does not close an alert later that could not be closed when it was asked', async () => {
  const id = await raise('held open')
  const blocker = await addBlocker(id)
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await mine.reconnect()
  expect(mine.refusals()).toEqual(['close: The alert cannot be closed while follow-ups are open.'])

  await ask('PATCH', `/alert-followups/${blocker}`, { status: 'COMPLETED' })
  await mine.reconnect()
  expect((await caseFile(id)).alert.status).toBe('OPEN')
  mine.setOnline(false)
  const again = await mine.open(id)
  expect(again.caseFile?.alert?.status).toBe('OPEN')
})

it('does not escalate an alert that is reopened', async () => {
  const id = await raise('closed')
  const [mine, theirs] = [await takePhone(SUPERVISOR), await takePhone(NATIONAL)]
  mine.setOnline(false)
  await mine.use(({ openAlert }) =>
    openAlert(id).escalate({ to_level: 'NATIONAL', reason: 'Three more cases' }),
  )
  await theirs.use(({ openAlert }) => openAlert(id).close({ close_category: 'RESOLVED' }))
  await mine.reconnect()
  await theirs.use(({ openAlert }) => openAlert(id).reopen('One more case'))
  await mine.reconnect()
  expect(mine.refusals()).toEqual(['escalate: Alert already closed.'])
  expect((await caseFile(id)).alert).toMatchObject({ status: 'ACKNOWLEDGED', routed_to_level: 'DISTRICT' })
})

it('leaves the outcome standing that a colleague has recorded meanwhile, and does not close over it', async () => {
  const id = await raise('judged twice')
  const [mine, theirs] = [await takePhone(SUPERVISOR), await takePhone(NATIONAL)]
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.recordOutcome({ case_classification: 'PROBABLE' }))
  await mine.use(() => alert.recordOutcome({ case_classification: 'SUSPECTED' }))
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await theirs.use(({ openAlert }) => openAlert(id).recordOutcome({ case_classification: 'CONFIRMED' }))
  await mine.reconnect()
  expect([mine.left(), mine.refusals().length]).toEqual([0, 3])
  const { alert: held, case_outcome } = await caseFile(id)
  expect([held.status, case_outcome.case_classification]).toEqual(['OPEN', 'CONFIRMED'])

  await mine.use(() => alert.loadCaseFile())
  const seen = await mine.use(() => alert.recordOutcome({ ...case_outcome, lab_status: 'POSITIVE' }))
  expect(seen.ok).toBe(true)
})

it('reaches its own alert on a server that was restored and has given the numbers out anew', async () => {
  const mine = await takePhone(SUPERVISOR)
  const journal = join(dataDir, 'records.jsonl')
  copyFileSync(journal, `${journal}.backup`)
  const id = await raise('mine')
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.acknowledge())
  await mine.use(() => alert.postComment('On my way'))

  await server.close()
  copyFileSync(`${journal}.backup`, journal)
  await start()
  expect(await raise("a stranger's")).toBe(id)
  await mine.restart()
  // The phone's clock has been put right meanwhile: it had stood in another year.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 400 * DAY_MS })
  await mine.reconnect()
  vi.useRealTimers()
  expect([mine.left(), await codesOf(id)]).toEqual([2, []])

  // The number is a stranger's now: neither it nor the kept copy is shown for another.
  const [own, others] = [await mine.open(id, 'mine'), await mine.open(id, "a stranger's")]
  expect([own.caseFile?.alert?.alert_code, own.isStale]).toEqual(['mine', true])
  expect([others.caseFile?.alert?.alert_code, others.isStale]).toEqual(["a stranger's", false])
  // What waits for the lost one neither blocks the stranger's nor counts as his.
  expect([own.queuedForThisAlert, others.queuedForThisAlert]).toEqual([2, 0])
  const escalation = { to_level: 'PHEOC', reason: 'Cluster' }
  expect(await mine.use(() => others.escalate(escalation))).not.toHaveProperty('queued')
  const neither = await mine.open(id, 'unknown')
  expect([neither.caseFile, neither.lastError?.message]).toEqual([
    null,
    expect.stringContaining('another alert'),
  ])

  const again = await raise('mine')
  await mine.reconnect()
  expect([mine.left(), await codesOf(id), await codesOf(again)]).toEqual([0, ['ESCALATED'], ['ACKNOWLEDGED']])
})

it('keeps what waits in sight after a reload, so that the next change starts from it', async () => {
  const id = await raise('recorded offline')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  const result = { case_classification: 'CONFIRMED', lab_status: 'POSITIVE', lab_test_method: 'PCR' }
  await mine.use(() => alert.recordOutcome(result))
  await mine.restart()
  const again = await mine.open(id)
  expect(again.outcome).toEqual(result)
  await mine.use(() => again.recordOutcome({ ...again.outcome, notes: 'In isolation' }))
  await ask('POST', `/alerts/${id}/comments`, { body: 'Where is he?', client_uuid: 'c' })
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect((await caseFile(id)).case_outcome).toMatchObject({ ...result, notes: 'In isolation' })
})

it('shows a closing in every list at once, and until a list that knows of it has arrived', async () => {
  const id = await raise('listed')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  const listed = (await caseFile(id)).alert
  const toldAt = await mine.use(({ momentNow }) => momentNow())
  const shown = () =>
    mine.use(({ alertWithUnsent, unsentShift }) => [
      alertWithUnsent(listed, toldAt).status,
      unsentShift(({ status }) => status !== 'CLOSED', toldAt),
    ])
  expect(await shown()).toEqual(['OPEN', 0])
  mine.setOnline(false)
  await mine.use(() => alert.acknowledge())
  expect(await shown()).toEqual(['ACKNOWLEDGED', 0])
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  expect(await shown()).toEqual(['CLOSED', -1])
  await mine.reconnect()
  expect([mine.left(), ...(await shown())]).toEqual([0, 'CLOSED', -1])
  await reopen(id)
  const later = (await caseFile(id)).alert
  expect(await mine.use(({ alertWithUnsent, momentNow }) => alertWithUnsent(later, momentNow()))).toBe(later)
})

it('adds a finding to the outcome that a colleague has recorded meanwhile, and undoes none of his', async () => {
  const id = await raise('judged together')
  await ask('POST', `/alerts/${id}/case-outcome`, { case_classification: 'SUSPECTED', lab_status: 'PENDING' })
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.recordOutcome({ ...alert.outcome, clinical_outcome: 'RECOVERED' }))
  await ask('POST', `/alerts/${id}/case-outcome`, {
    case_classification: 'CONFIRMED',
    lab_status: 'POSITIVE',
  })
  await mine.reconnect()
  expect(mine.refusals()).toEqual([])
  expect((await caseFile(id)).case_outcome).toMatchObject({
    case_classification: 'CONFIRMED',
    lab_status: 'POSITIVE',
    clinical_outcome: 'RECOVERED',
  })
})

it.each(['before', 'after'] as const)(
  "adds an outcome to a colleague's note where the network was lost %s it had arrived",
  async (drop) => {
    const id = await raise('noted meanwhile')
    const mine = await takePhone(SUPERVISOR)
    const alert = await mine.open(id)
    server.controls!.disturb({ path: '/case-outcome', drop })
    await mine.use(() => alert.recordOutcome({ clinical_outcome: 'RECOVERED' }))
    const notes = 'Family informed'
    await judge(id, { ...(await caseFile(id)).case_outcome, notes })
    await mine.reconnect()
    expect([mine.left(), mine.refusals()]).toEqual([0, []])
    expect((await caseFile(id)).case_outcome).toMatchObject({ clinical_outcome: 'RECOVERED', notes })
  },
)

it('writes over no outcome that a server in trouble did not show before', async () => {
  const id = await raise('judged unseen')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.recordOutcome({ clinical_outcome: 'RECOVERED' }))
  await ask('POST', `/alerts/${id}/case-outcome`, { lab_status: 'POSITIVE' })
  server.controls!.disturb({ path: '/case-file', status: 500 })
  await mine.reconnect()
  expect((await caseFile(id)).case_outcome.lab_status).toBe('POSITIVE')
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect((await caseFile(id)).case_outcome).toMatchObject({
    lab_status: 'POSITIVE',
    clinical_outcome: 'RECOVERED',
  })
})

it.each([
  ['over a verdict that he has not seen', { lab_status: 'POSITIVE' }],
  ['where his outcome contradicts what was noted since', { notes: 'His wife is ill too' }],
])('closes no alert %s, and records nothing', async (_, recorded) => {
  const id = await raise('judged while it was closed')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  const outcome = { clinical_outcome: 'RECOVERED', notes: 'Went home', source: 'WIZARD' }
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }, outcome))
  await ask('POST', `/alerts/${id}/case-outcome`, recorded)
  await mine.reconnect()
  expect([mine.left(), new Set(mine.refusals().map((each) => each.split(': ')[1])).size]).toEqual([0, 1])
  const { alert: held, case_outcome } = await caseFile(id)
  expect([held.status, case_outcome.clinical_outcome]).toEqual(['OPEN', null])
})

const close = (id: number, close_category = 'RESOLVED') =>
  ask('PATCH', `/alerts/${id}/close`, { close_category })
const OVERRIDE = {
  override_blocking_followups: 1,
  override_reason: 'Nobody sat near him on the whole way',
} as const
const reopen = (id: number) => ask('POST', `/alerts/${id}/reopen`, { reason: 'One more case' })
const escalate = (id: number, to_level: string) => ask('POST', `/alerts/${id}/escalate`, { to_level })
const declarePheic = (id: number) => ask('POST', `/alerts/${id}/pheic-declare`, { reason: 'Second country' })
const judge = (id: number, outcome: object) => ask('POST', `/alerts/${id}/case-outcome`, outcome)
const reassign = (id: number, owner_user_id: number) =>
  ask('POST', `/alerts/${id}/reassign`, { owner_user_id })
const beginFollowup = async (id: number) =>
  ask('PATCH', `/alert-followups/${(await caseFile(id)).followups[0].id}`, { status: 'IN_PROGRESS' })

it.each<
  [
    command: string,
    before: ((id: number) => Promise<unknown>)[],
    mine: (alert: AlertLifecycle) => Promise<unknown>,
    meanwhile: ((id: number) => Promise<unknown>)[],
    held: object,
  ]
>([
  [
    'a closing',
    [],
    (alert) =>
      alert.close(
        { close_category: 'RESOLVED', close_note: 'Well again' },
        { clinical_outcome: 'RECOVERED', source: 'WIZARD' },
      ),
    [close, reopen],
    { alert: { status: 'ACKNOWLEDGED' }, case_outcome: null },
  ],
  [
    'a closing, after an escalation,',
    [],
    (alert) =>
      alert.close({ close_category: 'RESOLVED' }, { clinical_outcome: 'RECOVERED', source: 'WIZARD' }),
    [(id) => escalate(id, 'NATIONAL')],
    { alert: { status: 'OPEN', routed_to_level: 'NATIONAL' }, case_outcome: null },
  ],
  [
    'a closing, after a PHEIC,',
    [(id) => escalate(id, 'NATIONAL')],
    (alert) => alert.close({ close_category: 'RESOLVED' }),
    [declarePheic],
    { alert: { status: 'OPEN' } },
  ],
  [
    'a closing over a blocker, after another was added,',
    [addBlocker],
    (alert) => alert.close(OVERRIDE, { clinical_outcome: 'RECOVERED', source: 'WIZARD' }),
    [(id) => ask('POST', `/alerts/${id}/followups`, { client_uuid: 'f-later', blocks_closure: true }, 3)],
    { alert: { status: 'OPEN' }, case_outcome: null },
  ],
  [
    'a PHEIC, after a closing,',
    [],
    (alert) => alert.declarePheic('Second country'),
    [(id) => close(id, 'FALSE_POSITIVE')],
    { alert: { status: 'CLOSED', routed_to_level: 'DISTRICT' } },
  ],
  [
    'a PHEIC, after a negative result,',
    [],
    (alert) => alert.declarePheic('Second country'),
    [(id) => judge(id, { lab_status: 'NEGATIVE' })],
    { alert: { routed_to_level: 'DISTRICT' } },
  ],
  [
    'a PHEIC that was declared before, after a negative result,',
    [declarePheic],
    (alert) => alert.declarePheic('Third country'),
    [(id) => judge(id, { lab_status: 'NEGATIVE' })],
    { case_outcome: { lab_status: 'NEGATIVE' } },
  ],
  [
    'a confirmation, after a negative result,',
    [],
    (alert) => alert.recordOutcome({ case_classification: 'CONFIRMED' }),
    [(id) => judge(id, { lab_status: 'NEGATIVE' })],
    { case_outcome: { case_classification: null, lab_status: 'NEGATIVE' } },
  ],
  [
    'a follow-up found needless',
    [addBlocker],
    (alert) =>
      alert.resolveBlocker(alert.blockers[0]!.id!, { resolution: 'NOT_APPLICABLE', reason: 'Sat alone' }),
    [beginFollowup],
    { followups: [{ status: 'IN_PROGRESS' }] },
  ],
  [
    'a reopening',
    [close],
    (alert) => alert.reopen('Too early'),
    [reopen, close],
    { alert: { status: 'CLOSED' } },
  ],
  [
    'an escalation',
    [],
    (alert) => alert.escalate({ to_level: 'PHEOC', reason: 'Cluster' }),
    [(id) => escalate(id, 'NATIONAL')],
    { alert: { routed_to_level: 'NATIONAL' } },
  ],
  [
    'an escalation to the level that it had, after a closing,',
    [],
    (alert) => alert.escalate({ to_level: 'DISTRICT', reason: 'Three more cases' }),
    [close],
    { alert: { status: 'CLOSED' } },
  ],
  [
    'a reassignment',
    [(id) => reassign(id, 2)],
    (alert) => alert.reassign({ owner_user_id: 3 }),
    [(id) => reassign(id, 4)],
    { alert: { current_owner_user_id: 4 } },
  ],
])('%s that waited leaves a later decision standing', async (command, before, act, meanwhile, held) => {
  const id = await raise(command)
  for (const decide of before) await decide(id)
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => act(alert))
  for (const decide of meanwhile) await decide(id)
  await mine.reconnect()
  expect(mine.left()).toBe(0)
  expect(new Set(mine.refusals().map((reason) => reason.includes('meanwhile')))).toEqual(new Set([true]))
  expect(await caseFile(id)).toMatchObject(held)
  await mine.use(() => alert.loadCaseFile())
  expect(alert.caseFile).toMatchObject(held)
})

it.each([
  ['', SUPERVISOR],
  [', though it was stored without his name', { ...SUPERVISOR, full_name: null }],
])('does not repeat what had arrived and a colleague has undone%s', async (_, officer) => {
  const id = await raise('routed back')
  const mine = await takePhone(officer)
  const alert = await mine.open(id)
  server.controls!.disturb({ path: '/escalate', drop: 'after' })
  await mine.use(() => alert.escalate({ to_level: 'PHEOC', reason: 'Cluster' }))
  await escalate(id, 'DISTRICT')
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, [expect.stringContaining('meanwhile')]])
  expect((await caseFile(id)).alert.routed_to_level).toBe('DISTRICT')
})

it.each([
  ['an escalation', [(id: number) => escalate(id, 'NATIONAL')]],
  ['a reopening', [close, reopen]],
])('closes no alert over %s that came after its officer had pressed Close', async (event, meanwhile) => {
  const id = await raise(`${event} under the wizard`)
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  const closeIt = () => mine.use(() => alert.close({ close_category: 'RESOLVED' }, { source: 'WIZARD' }))
  alert.startClosing()
  for (const decide of meanwhile) await decide(id)
  await mine.use(() => alert.loadCaseFile())
  expect(await closeIt()).toMatchObject({ conflict: true })
  alert.startClosing()
  expect(await closeIt()).toMatchObject({ ok: true })
})

it('closes an alert over the blocker that its officer has added himself', async () => {
  const id = await raise('his own blocker')
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.addFollowup({ action_label: 'Trace', blocks_closure: true }))
  await mine.use(() => alert.close(OVERRIDE))
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect((await caseFile(id)).alert.status).toBe('CLOSED')
})

it('declares a PHEIC out of the queue where a colleague has confirmed the case, and closes the alert after it', async () => {
  const id = await raise('confirmed meanwhile')
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.declarePheic('Second country'))
  await judge(id, { lab_status: 'POSITIVE', case_classification: 'CONFIRMED' })
  await mine.reconnect()
  await mine.use(() => alert.loadCaseFile())
  mine.setOnline(false)
  await mine.use(() => alert.declarePheic('Third country'))
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect((await caseFile(id)).alert).toMatchObject({ status: 'CLOSED', routed_to_level: 'NATIONAL' })
})

it('closes an alert again out of the queue that was closed and reopened there too', async () => {
  const id = await raise('closed twice')
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.close({ close_category: 'RESOLVED' }))
  await mine.use(() => alert.reopen('Fever again'))
  await mine.use(() => alert.close({ close_category: 'DECEASED' }))
  // A colleague's start is no decision.
  await ask('PATCH', `/alerts/${id}/acknowledge`)
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  expect((await caseFile(id)).alert).toMatchObject({ status: 'CLOSED', close_category: 'DECEASED' })
})

it('carries a follow-up on without a network, and leaves it out of what is marked in bulk', async () => {
  const id = await raise('followed up')
  const [begun, other] = [await addBlocker(id, 'f-begun'), await addBlocker(id, 'f-other')]
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.updateFollowup(begun, { status: 'IN_PROGRESS' }))
  const needless = { resolution: 'NOT_APPLICABLE' as const, reason: 'Nobody sat near him' }
  await mine.use(() => alert.resolveAllBlockers(needless))
  expect(alert.followups.map(({ status }) => status)).toEqual(['IN_PROGRESS', 'NOT_APPLICABLE'])
  await mine.use(() => alert.updateFollowup(begun, { status: 'COMPLETED' }))
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
  const { followups } = await caseFile(id)
  expect(followups).toMatchObject([
    { id: begun, status: 'COMPLETED' },
    { id: other, status: 'NOT_APPLICABLE' },
  ])
})

it('tells nobody of a refusal who has completed a follow-up that a colleague has completed too', async () => {
  const id = await raise('done by two')
  const followup = await addBlocker(id)
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.updateFollowup(followup, { status: 'COMPLETED' }))
  await ask('PATCH', `/alert-followups/${followup}`, { status: 'COMPLETED' })
  await mine.reconnect()
  expect([mine.left(), mine.refusals()]).toEqual([0, []])
})

it.each(['at once', 'later'])(
  'tells nobody of a refusal who has closed an alert just as a colleague has (%s)',
  async (when) => {
    const id = await raise('closed alike')
    const outcome = { clinical_outcome: 'RECOVERED', source: 'WIZARD' }
    const mine = await takePhone(SUPERVISOR)
    const alert = await mine.open(id)
    mine.setOnline(when === 'at once')
    const closeIt = () => mine.use(() => alert.close({ close_category: 'RESOLVED' }, outcome))
    if (when === 'later') await closeIt()
    await judge(id, outcome)
    await close(id)
    if (when === 'at once') await closeIt()
    await mine.reconnect()
    expect([mine.left(), mine.refusals()]).toEqual([0, []])
  },
)

it('does not begin a follow-up again that a colleague has found needless', async () => {
  const id = await raise('needless')
  const followup = await addBlocker(id)
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  mine.setOnline(false)
  await mine.use(() => alert.updateFollowup(followup, { status: 'IN_PROGRESS' }))
  await ask('POST', `/alert-followups/${followup}/resolve-blocker`, {
    resolution: 'NOT_APPLICABLE',
    reason: 'Nobody sat near him',
  })
  await mine.reconnect()
  expect(mine.refusals()).toEqual([expect.stringContaining('meanwhile')])
  expect((await caseFile(id)).followups).toMatchObject([{ status: 'NOT_APPLICABLE' }])
})

it.each(['at once', 'later'])(
  'keeps the note on a closing that came too late (%s) as a comment',
  async (when) => {
    const id = await raise('closed by two')
    const mine = await takePhone(SUPERVISOR)
    const alert = await mine.open(id)
    mine.setOnline(when === 'at once')
    if (when === 'at once') await close(id)
    await mine.use(() => alert.close({ close_category: 'RESOLVED', close_note: 'His wife is ill too' }))
    if (when === 'later') await close(id)
    await mine.reconnect()
    await mine.reconnect()
    expect(mine.left()).toBe(0)
    expect((await caseFile(id)).comments).toMatchObject([
      { body_text: 'His wife is ill too', author_user_id: 3 },
    ])
  },
)

it('keeps what was entered with a closing that is refused at once, for its officer to read', async () => {
  const id = await raise('escalated a minute ago')
  const mine = await takePhone(NATIONAL)
  const alert = await mine.open(id)
  await escalate(id, 'NATIONAL')
  await mine.use(() => alert.close({ close_note: 'Well again' }, { notes: 'Seen twice', source: 'WIZARD' }))
  const kept = await mine.use(({ refusedWrites }) => refusedWrites.value.map(({ body }) => body))
  expect(kept).toMatchObject([{ close_note: 'Well again' }, { notes: 'Seen twice' }])
})

it('keeps the note on a closing that a follow-up holds up with the refusal, and tells nobody else of it', async () => {
  const id = await raise('held up')
  await addBlocker(id)
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  await mine.use(() => alert.close({ close_category: 'RESOLVED', close_note: 'Well again' }))
  await mine.reconnect()
  const kept = await mine.use(({ refusedWrites }) => refusedWrites.value.map(({ body }) => body))
  expect([kept, (await caseFile(id)).comments]).toMatchObject([[{ close_note: 'Well again' }], []])
})

it('keeps the findings of a closing to which a colleague was quicker by a moment', async () => {
  const id = await raise('closed a moment ago')
  const mine = await takePhone(SUPERVISOR)
  const alert = await mine.open(id)
  await close(id)
  // The look before it still found it open.
  server.controls!.disturb({ path: '/case-file', status: 404, times: 99 })
  await mine.use(() => alert.close({}, { notes: 'Seen twice', source: 'WIZARD' }))
  expect(mine.refusals()).toEqual(['outcome.record: Alert already closed.'])
})
