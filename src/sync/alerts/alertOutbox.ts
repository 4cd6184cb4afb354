import { computed, shallowRef, type ComputedRef } from 'vue'
import { newUuid } from '@/core/ids'
import { readJson, writeJson } from '@/core/storage'
import {
  alertApiRequest,
  blocksClosure,
  isUndecided,
  noAnswer,
  speaksOfClosed,
  type AlertAnswer,
} from './alertRequest'
import { dropOldestCaseFiles } from './caseFileCache'

/* Changes to alerts that have not reached the server yet, in the order in which they were made. */

export type AlertWriteKind =
  | 'acknowledge'
  | 'close'
  | 'reopen'
  | 'reassign'
  | 'escalate'
  | 'pheic'
  | 'followup.add'
  | 'followup.update'
  | 'blocker.resolve'
  | 'outcome.record'
  | 'comment.post'
  | 'evidence.add'
  | 'breach.log'

export interface AlertWrite {
  method: 'PATCH' | 'POST'
  path: string
  body: object
  /** Who made it, and as whom it is sent, whoever is signed in by then. */
  uid: number
  kind: AlertWriteKind
  alert_id: number
}

export interface QueuedAlertWrite extends AlertWrite {
  id: string
  queued_at: string
  attempts: number
  last_error: string | null
}

const KEY = 'ALERT_OUTBOX_V1'
const FIRST_DELAY_MS = 2000
const LONGEST_DELAY_MS = 60_000
const AFTER_ONLINE_MS = 250
const LONGEST_ERROR = 240

const readStored = (): QueuedAlertWrite[] => {
  const stored = readJson(KEY)
  return Array.isArray(stored) ? stored : []
}

const queue = shallowRef<readonly QueuedAlertWrite[]>(readStored())
/** On their way for the first time. They are kept from the start, since the page may end before the answer. */
const underWay = shallowRef<ReadonlySet<string>>(new Set())
let isStored = true

function store(writes: readonly QueuedAlertWrite[]): boolean {
  while (!writeJson(KEY, writes)) if (!dropOldestCaseFiles()) return false
  return true
}

/** Starts from what is stored now: another tab may have queued or sent something. */
function change(edit: (writes: readonly QueuedAlertWrite[]) => readonly QueuedAlertWrite[]): void {
  queue.value = edit(isStored ? readStored() : queue.value)
  isStored = store(queue.value)
}

export const removeQueuedWrite = (id: string): void =>
  change((writes) => writes.filter((write) => write.id !== id))

export const updateQueuedWrite = (changed: QueuedAlertWrite): void =>
  change((writes) => writes.map((write) => (write.id === changed.id ? changed : write)))

function append(write: AlertWrite): QueuedAlertWrite {
  const queued = {
    ...write,
    id: newUuid(),
    queued_at: new Date().toISOString(),
    attempts: 0,
    last_error: null,
  }
  change((writes) => [...writes, queued])
  return queued
}

/** Keeps a write for later. */
export function enqueueAlertWrite(write: AlertWrite): QueuedAlertWrite {
  const queued = append(write)
  armRetry()
  return queued
}

/** The write's own key goes along, so that the server can tell a repeat after a lost answer. */
export const sendQueuedWrite = ({ id, method, path, body, uid }: QueuedAlertWrite): Promise<AlertAnswer> =>
  alertApiRequest(method, path, { uid, body: { ...body, idempotency_key: id } })

/** Null when the write is being sent already, here or in another tab. */
async function alone<T>(id: string, send: () => Promise<T | null>): Promise<T | null> {
  const { locks } = navigator
  if (!locks) return send()
  return locks.request(`alert-write-${id}`, { ifAvailable: true }, (lock) => (lock ? send() : null))
}

function setUnderWay(id: string, isIt: boolean): void {
  const ids = new Set(underWay.value)
  if (isIt) ids.add(id)
  else ids.delete(id)
  underWay.value = ids
}

/** What these ask for is so already: sent again later, they would undo what others did since. */
const isPointless = ({ kind }: AlertWrite, answer: AlertAnswer): boolean =>
  ['acknowledge', 'close', 'reopen'].includes(kind) && speaksOfClosed(answer) && !blocksClosure(answer)

const failureOf = ({ status, body }: AlertAnswer): string =>
  String(body?.message || (status ? `HTTP ${status}` : 'network')).slice(0, LONGEST_ERROR)

type Replay = 'sent' | 'refused' | 'unreachable' | 'gone' | 'busy'

async function replay(write: QueuedAlertWrite): Promise<Replay> {
  const outcome = await alone<Replay>(write.id, async () => {
    change((writes) => writes)
    // Another tab was quicker.
    if (!queue.value.some(({ id }) => id === write.id)) return 'gone'
    const tried = { ...write, attempts: write.attempts + 1 }
    const answer = await sendQueuedWrite(tried)
    if (answer.ok || isPointless(write, answer)) {
      removeQueuedWrite(write.id)
      return 'sent'
    }
    updateQueuedWrite({ ...tried, last_error: failureOf(answer) })
    return isUndecided(answer) ? 'unreachable' : 'refused'
  })
  return outcome ?? 'busy'
}

export interface FlushResult {
  sent: number
  failed: number
  queued: number
  skipped?: 'offline'
}

/** Everything that was done to alerts here and that no answer has settled yet, on its way or not. */
export const unsentAlertChanges = (): number => queue.value.length

const waiting = computed(() => queue.value.filter(({ id }) => !underWay.value.has(id)))

/** Nobody has judged it yet: what was done to the alert afterwards has to wait for it. */
const holdsUp = (outcome: Replay) => outcome === 'unreachable' || outcome === 'busy'

async function sendWaiting(): Promise<FlushResult> {
  const result = { sent: 0, failed: 0 }
  const heldUp = new Set<number>()
  for (const write of waiting.value) {
    if (heldUp.has(write.alert_id)) continue
    const outcome = await replay(write)
    if (holdsUp(outcome)) heldUp.add(write.alert_id)
    if (outcome === 'sent') result.sent += 1
    else if (outcome === 'refused' || outcome === 'unreachable') result.failed += 1
  }
  return { ...result, queued: waiting.value.length }
}

let flushing: Promise<FlushResult> | null = null

/** Sends what waits, one after the other; a failed write holds up only its own alert. */
export async function flushAlertOutbox(): Promise<FlushResult> {
  if (navigator.onLine === false)
    return { sent: 0, failed: 0, queued: waiting.value.length, skipped: 'offline' }
  flushing ??= sendWaiting().finally(() => {
    flushing = null
  })
  return flushing
}

/** Whether everything that was done to this alert before has been judged by the server. */
async function sendEarlier(alertId: number): Promise<boolean> {
  await flushing
  for (const write of waiting.value.filter(({ alert_id }) => alert_id === alertId))
    if (holdsUp(await replay(write))) return false
  return true
}

/** Sends a write now, after what waits for the same alert. It stays in the queue until somebody has judged it. */
export async function sendAlertWrite(write: AlertWrite): Promise<AlertAnswer> {
  const queued = append(write)
  setUnderWay(queued.id, true)
  try {
    const isNext = await sendEarlier(write.alert_id)
    const answer = isNext ? await alone(queued.id, () => sendQueuedWrite(queued)) : null
    if (!answer) return noAnswer('Network error')
    if (!isUndecided(answer)) removeQueuedWrite(queued.id)
    return answer
  } finally {
    setUnderWay(queued.id, false)
    armRetry()
  }
}

let retry: ReturnType<typeof setTimeout> | null = null

/** The write that was tried least sets the pace; those that wait for an earlier one don't count. */
function armRetry(): void {
  if (!isRetrying || retry !== null || navigator.onLine === false || !waiting.value.length) return
  const first = new Map([...waiting.value].reverse().map(({ alert_id, attempts }) => [alert_id, attempts]))
  const fewest = Math.min(...first.values())
  const delay = Math.min(FIRST_DELAY_MS * 2 ** Math.min(fewest, 5), LONGEST_DELAY_MS)
  retry = setTimeout(() => {
    retry = null
    void flushAndArm()
  }, delay)
}

const flushAndArm = () => flushAlertOutbox().then(armRetry, armRetry)

let isRetrying = false

/** From the start of the application until the page ends. */
export function startAlertOutboxRetry(): void {
  if (isRetrying) return
  isRetrying = true
  window.addEventListener('storage', ({ key }) => {
    if (key !== KEY && key !== null) return
    queue.value = readStored()
    armRetry()
  })
  window.addEventListener('online', () => setTimeout(flushAndArm, AFTER_ONLINE_MS))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void flushAndArm()
  })
  armRetry()
}

/** How many writes wait, for a template. */
export function useAlertOutbox() {
  startAlertOutboxRetry()
  return {
    queue: waiting,
    pending: computed(() => waiting.value.length),
    pendingFor: (alertId: number | string): ComputedRef<number> =>
      computed(() => waiting.value.filter(({ alert_id }) => alert_id === Number(alertId)).length),
    hasPending: computed(() => waiting.value.length > 0),
  }
}
