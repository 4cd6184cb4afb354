import { shallowRef } from 'vue'
import { newUuid } from '@/core/ids'
import { readJson, writeJson } from '@/core/storage'
import type { AlertFollowup, AlertView } from '@/db/alertTypes'
import type { CaseOutcome, TimelineEvent } from '@/records/caseFile'
import { dropOldestCaseFiles } from './caseFileCache'

/* Changes to alerts that no server has judged yet, in the order in which they were made, and those it refused. */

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

/** What a change makes of an alert. */
interface AlertChange {
  alert?: Partial<AlertView>
  /** Of the follow-up that the path names. */
  followup?: Partial<AlertFollowup>
  outcome?: CaseOutcome | null
  event?: Partial<TimelineEvent>
}

export interface AlertWrite {
  method: 'PATCH' | 'POST'
  path: string
  body: object
  /** Who made it, and as whom it is sent, whoever is signed in by then. */
  uid: number
  /** His name on timelines. */
  actor_name?: string | null
  kind: AlertWriteKind
  alert_id: number
  /** Whom the numbers in the path meant: a restored server gives them out anew. */
  alert_uuid?: string
  followup_uuid?: string
  /** How its author knows the alert. */
  alert_name?: string
  /** What its author had before him: nobody takes back what he has not seen. */
  seen?: Omit<AlertChange, 'event'> & {
    /** How often he had done the same to the alert, by its timeline. */
    times?: number
    /** The follow-ups that held it open, where he closes it over them. */
    blockers?: AlertFollowup['id'][]
  }
  /** What the alert looks like with it, until the server's own view says so. */
  shows?: AlertChange
  /** The outcome that was sent before a closing, for it: whether it is there or not, that is no colleague's doing. */
  along?: CaseOutcome
  /** It has gone out before, and may have arrived: perhaps only the answer was lost. */
  was_sent?: boolean
}

export interface QueuedAlertWrite extends AlertWrite {
  id: string
  queued_at: string
  attempts: number
  /** Why the last try brought no judgement. */
  last_error: string | null
}

/** The server said no, for good. It stays until its author has read why. */
export interface RefusedAlertWrite extends QueuedAlertWrite {
  reason: string
  /** He has been told of it, wherever he was. */
  is_told?: boolean
}

const QUEUE_KEY = 'ALERT_OUTBOX_V1'
const REFUSED_KEY = 'ALERT_REFUSED_V1'
const MOST_REFUSED = 50

/** A list in the device's small storage, which all tabs share. In memory it lives on while nothing can be stored. */
function storedList<T extends { id: string }>(key: string) {
  const read = (): T[] => {
    const stored = readJson(key)
    return Array.isArray(stored) ? stored : []
  }
  const list = shallowRef<readonly T[]>(read())
  let isStored = true

  function store(): boolean {
    while (!writeJson(key, list.value)) if (!dropOldestCaseFiles()) return false
    return true
  }
  /** Starts from what is stored now: another tab may have changed it. Tells whether the list could be stored. */
  function change(edit: (held: readonly T[]) => readonly T[]): boolean {
    list.value = edit(isStored ? read() : list.value)
    isStored = store()
    return isStored
  }
  return {
    list,
    change,
    remove: (id: string) => void change((held) => held.filter((each) => each.id !== id)),
    readAgain: () => void (isStored && (list.value = read())),
  }
}

const queued = storedList<QueuedAlertWrite>(QUEUE_KEY)
const refused = storedList<RefusedAlertWrite>(REFUSED_KEY)

export const queue = queued.list
export const refusedWrites = refused.list
export const forgetRefusal = refused.remove
export const removeQueuedWrite = queued.remove

/** Tells whether the write is kept for good. */
export const updateQueuedWrite = (id: string, changes: Partial<QueuedAlertWrite>): boolean =>
  queued.change((writes) => writes.map((write) => (write.id === id ? { ...write, ...changes } : write)))

/** The same change, to the same alert under its new number. */
export const renumbered = <Write extends AlertWrite>(write: Write, alert_id: number): Write => ({
  ...write,
  alert_id,
  path: write.path.replace(`/alerts/${write.alert_id}/`, `/alerts/${alert_id}/`),
})
export const renumberWrites = (alertUuid: string, alertId: number): boolean =>
  queued.change((writes) =>
    writes.map((write) => (write.alert_uuid === alertUuid ? renumbered(write, alertId) : write)),
  )

/** `isKept` is false on a device without room: the write lives no longer than the page. */
export function appendWrite(write: AlertWrite): { queued: QueuedAlertWrite; isKept: boolean } {
  const appended = {
    ...write,
    id: newUuid(),
    queued_at: new Date().toISOString(),
    attempts: 0,
    last_error: null,
  }
  return { queued: appended, isKept: queued.change((writes) => [...writes, appended]) }
}

/** By its name where both have one: the number may have gone to another alert. */
export const isAbout =
  (alert: Pick<AlertView, 'id' | 'client_uuid'>) =>
  ({ alert_id, alert_uuid }: AlertWrite): boolean =>
    alert_uuid && alert.client_uuid ? alert_uuid === alert.client_uuid : alert_id === alert.id

export const ofSameAlert = ({ alert_id, alert_uuid }: AlertWrite) =>
  isAbout({ id: alert_id, client_uuid: alert_uuid })

export const followupIdOf = ({ path }: Pick<AlertWrite, 'path'>): string | undefined =>
  path.startsWith('/alert-followups/') ? path.split('/')[2] : undefined

export const isOfFollowup = (
  write: Pick<AlertWrite, 'path'>,
  id: number | string | null | undefined,
): boolean => followupIdOf(write) === encodeURIComponent(String(id))

/** The write as it waits now; none when another tab has sent it. */
export function readQueuedWrite(id: string): QueuedAlertWrite | undefined {
  queued.readAgain()
  return queue.value.find((write) => write.id === id)
}

/** None is dropped before its author has been told of it. */
export const noteRefusal = (write: QueuedAlertWrite, reason: string): boolean =>
  refused.change((held) => [
    { ...write, reason },
    ...held.filter(({ is_told }, at) => !is_told || at < MOST_REFUSED),
  ])

export const noteTold = (told: readonly RefusedAlertWrite[]): boolean =>
  refused.change((held) =>
    held.map((write) => (told.some(({ id }) => id === write.id) ? { ...write, is_told: true } : write)),
  )

/** Follows what other tabs do to the lists. */
export function followOtherTabs(whenQueueChanged: () => void): void {
  window.addEventListener('storage', ({ key }) => {
    if (key === REFUSED_KEY || key === null) refused.readAgain()
    if (key !== QUEUE_KEY && key !== null) return
    queued.readAgain()
    whenQueueChanged()
  })
}
