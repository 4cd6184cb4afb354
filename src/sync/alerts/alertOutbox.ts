import { computed, shallowRef, type ComputedRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { DAY_MS } from '@/core/durations'
import { isOnline } from '@/core/online'
import type { AlertView } from '@/db/alertTypes'
import type { CaseFile } from '@/records/caseFile'
import { inTurn } from '../turns'
import {
  appendWrite,
  followOtherTabs,
  noteRefusal,
  queue,
  readQueuedWrite,
  settleWrite,
  updateQueuedWrite,
  type AlertWrite,
  type AlertWriteKind,
  type QueuedAlertWrite,
} from './alertQueue'
import { alertApiRequest, isJudged, noAnswer, reasonOf, TOO_MANY, type AlertAnswer } from './alertRequest'
import { cacheCaseFile, readCachedCaseFile } from './caseFileCache'
import { ALERT_LOST, prepareWrite } from './beforeSending'

/* Carries changes to alerts to the server. Each gets one judgement: then it leaves the queue. */

const FIRST_DELAY_MS = 2000
const LONGEST_DELAY_MS = 60_000
const LONGEST_WAIT_FOR_ALERT_MS = 3 * DAY_MS

/** On their way for the first time. They are kept from the start, since the page may end before the answer. */
const underWay = shallowRef<ReadonlySet<string>>(new Set())

/** Everything that was done to alerts here and that nobody has judged yet, on its way or not. */
export const unsentAlertChanges = (): number => queue.value.length

const waiting = computed(() => queue.value.filter(({ id }) => !underWay.value.has(id)))

/** Keeps a write for later. */
export function enqueueAlertWrite(write: AlertWrite): QueuedAlertWrite {
  const queued = appendWrite(write)
  armRetry()
  return queued
}

/** Sends a write that is not kept: now or not at all. */
export async function sendOnce(write: AlertWrite): Promise<AlertAnswer> {
  const prepared = await prepareWrite(write)
  if ('answer' in prepared) return prepared.answer
  const { method, path, body, uid } = prepared.write
  return alertApiRequest(method, path, { uid, body })
}

/** The write's own key goes along, so that the server can tell a repeat after a lost answer. */
export const sendQueuedWrite = (write: QueuedAlertWrite): Promise<AlertAnswer> =>
  sendOnce({ ...write, body: { ...write.body, idempotency_key: write.id } })

/** Null when the write is being sent already, in another tab. */
async function alone<T>(id: string, send: () => Promise<T | null>): Promise<T | null> {
  const locks = globalThis.navigator?.locks
  if (!locks) return send()
  return locks.request(`alert-write-${id}`, { ifAvailable: true }, (lock) => (lock ? send() : null))
}

/** Changes to one alert go one after another; nobody waits for those to other alerts. */
const inTurnOf = <T>({ alert_id }: AlertWrite, send: () => Promise<T>): Promise<T> =>
  inTurn(`alert ${alert_id}`, send)

const IS_SO: Partial<Record<AlertWriteKind, (alert: AlertView, write: AlertWrite) => boolean>> = {
  acknowledge: (alert, { uid }) => alert.acknowledged_by_user_id === uid,
  close: (alert, { body }) =>
    alert.status === 'CLOSED' && alert.close_category === (body as Partial<AlertView>).close_category,
  reopen: ({ status }) => status !== 'CLOSED',
}

/** Whether the alert is as the refused write wants it: after a lost answer it meets its own success. */
async function isSoAlready(write: AlertWrite): Promise<boolean> {
  const isSo = IS_SO[write.kind]
  if (!isSo) return false
  const { body } = await alertApiRequest('GET', `/alerts/${write.alert_id}`, { uid: write.uid })
  return Boolean(body?.data) && isSo(body!.data as AlertView, write)
}

/** Nobody closes an alert over an outcome that he has not seen: the closing goes with the outcome made for it. */
const builtOn = (refused: QueuedAlertWrite, { status }: AlertAnswer): QueuedAlertWrite[] =>
  refused.kind === 'outcome.record' && status === 409
    ? queue.value.filter(
        ({ kind, alert_id, uid }) => kind === 'close' && alert_id === refused.alert_id && uid === refused.uid,
      )
    : []

/** The device's copy shows as done what the server has refused. */
async function correctCopy(alertId: number): Promise<void> {
  if (!readCachedCaseFile(alertId)) return
  const { ok, body } = await alertApiRequest('GET', `/alerts/${alertId}/case-file`, {
    uid: Number(readSignedInUser().id),
  })
  if (ok) cacheCaseFile(alertId, body?.data as CaseFile | null)
}

/** Nobody has sent the alert again in all this time. */
const isGivenUp = ({ queued_at }: QueuedAlertWrite, { body }: AlertAnswer): boolean =>
  body?.error?.code === ALERT_LOST && Date.now() - Date.parse(queued_at) > LONGEST_WAIT_FOR_ALERT_MS

type Replay = 'sent' | 'refused' | 'unheard' | 'gone'

/** Sends a write that has waited. Its author is elsewhere by now: what the server refuses is kept for him to read. */
async function replay({ id }: QueuedAlertWrite): Promise<Replay> {
  const outcome = await alone<Replay>(id, async () => {
    const write = readQueuedWrite(id)
    if (!write) return 'gone'
    const answer = await sendQueuedWrite(write)
    if (!isJudged(answer) && !isGivenUp(write, answer)) {
      updateQueuedWrite(id, { attempts: write.attempts + 1, last_error: reasonOf(answer) })
      return 'unheard'
    }
    const isDone = answer.ok || (answer.status === 409 && (await isSoAlready(readQueuedWrite(id) ?? write)))
    for (const refused of isDone ? [] : [write, ...builtOn(write, answer)]) {
      noteRefusal(refused, reasonOf(answer))
      settleWrite(refused, false)
    }
    if (isDone) settleWrite(write, true)
    else await correctCopy(write.alert_id)
    return isDone ? 'sent' : 'refused'
  })
  return outcome ?? 'unheard'
}

export interface FlushResult {
  sent: number
  failed: number
  queued: number
  skipped?: 'offline'
}

async function sendWaiting(): Promise<FlushResult> {
  const result = { sent: 0, failed: 0 }
  /** Alerts of which a change is unjudged: what was done to them afterwards has to wait for it. */
  const heldUp = new Set<number>()
  for (const write of waiting.value) {
    if (heldUp.has(write.alert_id)) continue
    const outcome = await inTurnOf(write, () => replay(write))
    if (outcome === 'unheard') heldUp.add(write.alert_id)
    if (outcome === 'sent') result.sent += 1
    else if (outcome !== 'gone') result.failed += 1
  }
  return { ...result, queued: waiting.value.length }
}

let flushing: Promise<FlushResult> | null = null

/** Sends what waits, one after the other; an unjudged write holds up only its own alert. */
export async function flushAlertOutbox(): Promise<FlushResult> {
  if (!isOnline()) return { sent: 0, failed: 0, queued: waiting.value.length, skipped: 'offline' }
  flushing ??= sendWaiting().finally(() => {
    flushing = null
    armRetry()
  })
  return flushing
}

/** Whether everything that was done to this alert before has been judged. */
async function sendEarlier({ alert_id }: AlertWrite): Promise<boolean> {
  for (const write of waiting.value.filter((each) => each.alert_id === alert_id))
    if ((await replay(write)) === 'unheard') return false
  return true
}

function setUnderWay(id: string, isIt: boolean): void {
  const ids = new Set(underWay.value)
  if (isIt) ids.add(id)
  else ids.delete(id)
  underWay.value = ids
}

export interface FirstAnswer extends AlertAnswer {
  /** Nobody has judged the write: it stays in the queue. */
  isWaiting: boolean
}

/** Sends a write now, after what waits for the same alert. Its author waits for the answer, and is told there. */
export function sendAlertWrite(write: AlertWrite): Promise<FirstAnswer> {
  const queued = appendWrite(write)
  setUnderWay(queued.id, true)
  return inTurnOf(write, () =>
    sendNow(queued).finally(() => {
      setUnderWay(queued.id, false)
      armRetry()
    }),
  )
}

async function sendNow(write: QueuedAlertWrite): Promise<FirstAnswer> {
  const isNext = await sendEarlier(write)
  const answer =
    (isNext && (await alone(write.id, () => sendQueuedWrite(write)))) || noAnswer('Network error')
  // Told to slow down, the officer decides for himself when to try again.
  const isWaiting = !isJudged(answer) && answer.status !== TOO_MANY
  if (!isWaiting) settleWrite(write, answer.ok)
  else if (isNext) updateQueuedWrite(write.id, { last_error: reasonOf(answer) })
  return { ...answer, isWaiting }
}

let retry: ReturnType<typeof setTimeout> | null = null
let isStarted = false

/** The write that was tried least sets the pace; those that wait for an earlier one don't count. */
function armRetry(): void {
  if (!isStarted || retry !== null || !isOnline() || !waiting.value.length) return
  const first = new Map([...waiting.value].reverse().map(({ alert_id, attempts }) => [alert_id, attempts]))
  const fewest = Math.min(...first.values())
  const delay = Math.min(FIRST_DELAY_MS * 2 ** Math.min(fewest, 5), LONGEST_DELAY_MS)
  retry = setTimeout(() => {
    retry = null
    void flushAlertOutbox()
  }, delay)
}

/** From the start of the application until the page ends; what wakes the sync engine wakes this queue too. */
export function startAlertOutbox(): void {
  if (isStarted) return
  isStarted = true
  followOtherTabs(armRetry)
  armRetry()
}

/** How many writes wait, for a template. */
export function useAlertOutbox() {
  return {
    queue: waiting,
    pending: computed(() => waiting.value.length),
    pendingFor: (alertId: number | string): ComputedRef<number> =>
      computed(() => waiting.value.filter(({ alert_id }) => alert_id === Number(alertId)).length),
    hasPending: computed(() => waiting.value.length > 0),
  }
}
