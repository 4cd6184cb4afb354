import { shallowRef } from 'vue'
import type { AlertFollowup, AlertView } from '@/db/alertTypes'
import type { CaseAlert } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import type { CaseFile, TimelineEvent } from '@/records/caseFile'
import { isOwed } from '@/records/followupState'
import { patchRecord } from '../recordState'
import { isAbout, isOfFollowup, queue, type QueuedAlertWrite } from './alertQueue'
import { changeCaseFile } from './caseFileCache'

/*
 * What this device holds of an alert is what the server told. What was done here since lies on top of it on every
 * screen, so that no reload hides it, and what the server refuses disappears by itself.
 */

/** Accepted since the page began: an answer that was asked for before doesn't know of them. */
const accepted = shallowRef<readonly QueuedAlertWrite[]>([])

/** A moment in the life of the page: to be taken when the server is asked, and kept with its answer. */
export const momentNow = (): number => accepted.value.length

function withWrite(file: CaseFile, write: QueuedAlertWrite, pending: boolean): CaseFile {
  const { alert, followup, outcome, event } = write.shows ?? {}
  const changed = (followups: CaseFile['followups']): AlertFollowup[] | undefined =>
    followups?.map((each) => (isOfFollowup(write, each.id) ? { ...each, ...followup, pending } : each))
  const entry = { id: `pending-${write.id}`, pending, created_at: write.queued_at, kind: write.kind }
  return {
    ...file,
    ...(alert && file.alert && { alert: { ...file.alert, ...alert } }),
    ...(followup && {
      followups: changed(file.followups),
      // Until the server has heard of it, it holds the alert open.
      blockers: changed(file.blockers)?.filter((each) => each.pending || isOwed(each)),
    }),
    ...(outcome && { case_outcome: outcome }),
    ...(event && {
      timeline: [
        { severity: 'INFO', event_category: 'WORKFLOW', ...entry, ...event } satisfies TimelineEvent,
        ...(file.timeline ?? []),
      ],
    }),
  }
}

const laidOver = (file: CaseFile, writes: readonly QueuedAlertWrite[], pending: boolean): CaseFile =>
  file.alert
    ? writes.filter(isAbout(file.alert)).reduce((shown, write) => withWrite(shown, write, pending), file)
    : file

/** What the server told at that moment, with everything that it has accepted from here since. */
export const toldUpToNow = (file: CaseFile, told: number): CaseFile =>
  laidOver(file, accepted.value.slice(told), false)

/** A case file as the server told it at that moment, with everything on top that was done here since. */
export const withUnsent = (file: CaseFile, told = momentNow()): CaseFile =>
  laidOver(toldUpToNow(file, told), queue.value, true)

/** The same for an alert alone. One that nobody has changed here stays the same object. */
export const alertWithUnsent = (alert: AlertView, told?: number): AlertView =>
  withUnsent({ alert }, told).alert!

/** By how much what was done here since moves a count of alerts that the server told at that moment. */
export const unsentShift = (counts: (alert: Partial<AlertView>) => boolean, told: number): number =>
  [...accepted.value.slice(told), ...queue.value].reduce((shift, { seen, shows }) => {
    if (!seen?.alert || !shows?.alert) return shift
    return shift + Number(counts({ ...seen.alert, ...shows.alert })) - Number(counts(seen.alert))
  }, 0)

/** The server has taken the change: from now on it belongs to the device's copies. */
export function noteAccepted(write: QueuedAlertWrite): void {
  accepted.value = [...accepted.value, write]
  changeCaseFile(write.alert_id, (file) => laidOver(file, [write], false))
  const { alert_uuid, shows } = write
  if (alert_uuid && shows?.alert)
    void patchRecord(STORES.ALERTS, alert_uuid, null, (stored) => ({
      ...stored,
      ...(shows.alert as Partial<CaseAlert>),
    })).catch(() => {})
}
