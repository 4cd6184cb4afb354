import { computed, shallowRef, type ComputedRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { DAY_MS } from '@/core/durations'
import { isTurnedAway, isUnreachable } from '@/core/http'
import { newUuid } from '@/core/ids'
import { isOnline } from '@/core/online'
import type { AlertFollowup } from '@/db/alertTypes'
import { t } from '@/i18n/displayLanguage'
import type { CaseFile } from '@/records/caseFile'
import { inTurn } from '../turns'
import { noteAccepted } from './alertChanges'
import {
  appendWrite,
  followOtherTabs,
  isAbout,
  noteRefusal,
  ofSameAlert,
  queue,
  readQueuedWrite,
  removeQueuedWrite,
  updateQueuedWrite,
  type AlertWrite,
  type QueuedAlertWrite,
} from './alertQueue'
import {
  alertApiRequest,
  isJudged,
  isRefusedThere,
  noAnswer,
  reasonOf,
  speaksOfClosed,
  TOO_MANY,
  type AlertAnswer,
} from './alertRequest'
import {
  ALERT_LOST,
  comesWithClosing,
  isSoAlready,
  lookAtAlert,
  lost,
  missingNote,
  prepareWrite,
} from './beforeSending'

/* Carries changes to alerts to the server. Each gets one judgement: then it leaves the queue. */

const FIRST_DELAY_MS = 2000
const LONGEST_DELAY_MS = 60_000
const LONGEST_WAIT_FOR_ALERT_MS = 3 * DAY_MS
/** By the clock alone a wait could seem over at once: the phone's may have been put right since. */
const FEWEST_TRIES_FOR_ALERT = 100

/** On their way for the first time. They are kept from the start, since the page may end before the answer. */
const underWay = shallowRef<ReadonlySet<string>>(new Set())

/** Everything that was done to alerts here and that nobody has judged yet, on its way or not. */
export const unsentAlertChanges = (): number => queue.value.length

const waiting = computed(() => queue.value.filter(({ id }) => !underWay.value.has(id)))

/** Said where a change can neither be sent nor kept. */
export const noRoom = (): string =>
  t('Not done: this device has no storage left to keep it until it is sent.')

/** Keeps a write for later. False where the device has no room for it: then nothing is done. */
export function enqueueAlertWrite(write: AlertWrite): boolean {
  const { queued, isKept } = appendWrite(write)
  if (!isKept) removeQueuedWrite(queued.id)
  armRetry()
  return isKept
}

/** Tries once to send a write, and keeps nothing of it: the queue does that for its own. */
export async function sendOnce(write: AlertWrite, whenSent = () => {}): Promise<AlertAnswer> {
  const prepared = await prepareWrite(write)
  if ('answer' in prepared) return prepared.answer
  const { method, path, body, uid } = prepared.write
  whenSent()
  const answer = await alertApiRequest(method, path, { uid, body })
  return prepared.isMissing && answer.status === 404 ? lost(write) : answer
}

/** A closing must not come before the follow-up that is to hold its alert open. */
function waitsForFollowup(write: QueuedAlertWrite): boolean {
  if (write.kind !== 'close') return false
  const place = queue.value.findIndex(({ id }) => id === write.id)
  return queue.value
    .slice(0, place)
    .some((earlier) => ofSameAlert(write)(earlier) && (earlier.body as AlertFollowup).blocks_closure)
}

const sendQueuedWrite = async (write: QueuedAlertWrite): Promise<AlertAnswer> =>
  waitsForFollowup(write)
    ? noAnswer('A follow-up has to arrive first')
    : sendOnce(write, () => void updateQueuedWrite(write.id, { was_sent: true }))

/** Null when the write is being sent already, in another tab. */
async function alone<T>(id: string, send: () => Promise<T | null>): Promise<T | null> {
  const locks = globalThis.navigator?.locks
  if (!locks) return send()
  return locks.request(`alert-write-${id}`, { ifAvailable: true }, (lock) => (lock ? send() : null))
}

/** Changes to one alert go one after another; nobody waits for those to other alerts. */
const inTurnOf = <T>({ alert_id }: AlertWrite, send: () => Promise<T>): Promise<T> =>
  inTurn(`alert ${alert_id}`, send)

/** Undefined when nobody answered. */
async function readCaseFile(write: AlertWrite): Promise<CaseFile | null | undefined> {
  const answer = await lookAtAlert(write)
  return isUnreachable(answer.status)
    ? undefined
    : ((answer.body?.data as CaseFile | null | undefined) ?? null)
}

/** Somebody else has closed the alert: what was to be noted on its closing is kept as a comment. */
async function keepClosingNote(write: AlertWrite): Promise<void> {
  const note = missingNote(write, await readCaseFile(write))
  if (!note) return
  const { alert_id, alert_uuid, uid, actor_name } = write
  enqueueAlertWrite({
    method: 'POST',
    path: `/alerts/${alert_id}/comments`,
    body: { body: note, parent_id: null, visibility: 'INTERNAL', client_uuid: newUuid() },
    uid,
    actor_name,
    kind: 'comment.post',
    alert_id,
    alert_uuid,
  })
}

/** The write is judged, and leaves the queue. */
async function settle(write: QueuedAlertWrite, answer: AlertAnswer, isDone = answer.ok): Promise<void> {
  if (isDone) noteAccepted(write)
  if (write.kind === 'close' && speaksOfClosed(answer)) await keepClosingNote(write)
  removeQueuedWrite(write.id)
}

/** Nobody has sent the alert again in all this time. */
const isGivenUp = ({ queued_at, attempts }: QueuedAlertWrite, { body }: AlertAnswer): boolean =>
  body?.error?.code === ALERT_LOST &&
  attempts >= FEWEST_TRIES_FOR_ALERT &&
  Date.now() - Date.parse(queued_at) > LONGEST_WAIT_FOR_ALERT_MS

/** Then the officer's work waits until it is on again. On another officer's phone it would hold up theirs. */
const isOwnAccountOff = ({ uid }: AlertWrite): boolean => uid === readSignedInUser().id && isTurnedAway(uid)

/** The server is there, and fails at this comment again and again: what was done later goes on without it. */
const isPassedOver = (
  { shows, last_error }: QueuedAlertWrite,
  { status, pageStatus }: AlertAnswer,
): boolean => !shows && last_error !== null && !isUnreachable(pageStatus ?? status)

type Replay = 'sent' | 'refused' | 'unheard' | 'passed over' | 'gone'

/** Sends a write that has waited. Its author is elsewhere by now: what the server refuses is kept for him to read. */
async function replay({ id }: QueuedAlertWrite): Promise<Replay> {
  const outcome = await alone<Replay>(id, async () => {
    const write = readQueuedWrite(id)
    if (!write) return 'gone'
    const answer = await sendQueuedWrite(write)
    // Its alert may have got another number meanwhile.
    const judged = readQueuedWrite(id) ?? write
    // What comes again after a lost answer may meet its own success. Unless that is seen, nobody knows.
    const there = isRefusedThere(answer) ? await readCaseFile(judged) : null
    const isSettled = there !== undefined && (isJudged(answer) || isGivenUp(write, answer))
    if (!isSettled || isOwnAccountOff(write)) {
      updateQueuedWrite(id, { attempts: write.attempts + 1, last_error: reasonOf(answer) })
      return isPassedOver(write, answer) ? 'passed over' : 'unheard'
    }
    const isDone = answer.ok || Boolean(there && isSoAlready(judged, there))
    if (!isDone) noteRefusal(judged, reasonOf(answer))
    await settle(judged, answer, isDone)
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
  const heldUp: AlertWrite[] = []
  for (const write of waiting.value) {
    if (heldUp.some(ofSameAlert(write))) continue
    const outcome = await inTurnOf(write, () => replay(write))
    if (outcome === 'unheard') heldUp.push(write)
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
async function sendEarlier(next: AlertWrite): Promise<boolean> {
  for (const write of waiting.value.filter(ofSameAlert(next)))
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
  const { queued } = appendWrite(write)
  setUnderWay(queued.id, true)
  return inTurnOf(write, () =>
    sendNow(queued).finally(() => {
      setUnderWay(queued.id, false)
      armRetry()
    }),
  )
}

/** Told to slow down, an officer who is at the phone decides for himself when to try again. */
const isOver = (answer: AlertAnswer): boolean => isJudged(answer) || answer.status === TOO_MANY

async function sendNow(write: QueuedAlertWrite): Promise<FirstAnswer> {
  const isNext = await sendEarlier(write)
  const send = async () => {
    const answer = await sendQueuedWrite(write)
    if (!isOver(answer)) return answer
    const judged = readQueuedWrite(write.id) ?? write
    // The wizard has gone by now: what was entered there can be read with the refusal.
    const isToBeRead = comesWithClosing(write) || (write.kind === 'close' && !speaksOfClosed(answer))
    if (isToBeRead && !answer.ok) noteRefusal(judged, reasonOf(answer))
    await settle(judged, answer)
    return answer
  }
  const answer = (isNext && (await alone(write.id, send))) || noAnswer('Network error')
  if (isOver(answer)) return { ...answer, isWaiting: false }
  if (updateQueuedWrite(write.id, isNext ? { last_error: reasonOf(answer) } : {}))
    return { ...answer, isWaiting: true }
  removeQueuedWrite(write.id)
  return { ...noAnswer(noRoom()), isWaiting: false }
}

let retry: ReturnType<typeof setTimeout> | null = null
let isStarted = false

/** The write that was tried least sets the pace; those that wait for an earlier one don't count. */
function armRetry(): void {
  if (!isStarted || retry !== null || !isOnline() || !waiting.value.length) return
  const first = new Map(
    [...waiting.value].reverse().map((write) => [write.alert_uuid ?? write.alert_id, write.attempts]),
  )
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
    pendingFor: (alertId: number | string, uuid?: () => string | undefined): ComputedRef<number> =>
      computed(() => waiting.value.filter(isAbout({ id: Number(alertId), client_uuid: uuid?.() })).length),
    hasPending: computed(() => waiting.value.length > 0),
  }
}
