import { readSignedInUser } from '@/access/session'
import { isOnline } from '@/core/online'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { STORES } from '@/db/schema'
import { buildAggregatedBody } from '@/records/aggregatedBody'
import { inBackoff, inTenantScope } from './recordState'
import { FIELDS_MISSING, transmitRecord, type TransmissionOutcome } from './recordTransmission'
import { postSyncJson, type StoredAnswer } from './reportedRequest'
import { waitingRecords } from './storePass'
import { isUnderWay } from './turns'
import { uploadOutcome } from './uploadOutcome'

const STORE = STORES.AGGREGATED_SUBMISSIONS

/** The server files a report under its post and its period. */
const isComplete = ({ poe_code, period_start, period_end }: AggregatedSubmission) =>
  Boolean(poe_code && period_start && period_end)

/** A report on its way to the server, for its form, the sync centre and the sync engine alike. */
export const transmitReport = (
  clientUuid: string,
  userId = readSignedInUser().id,
): Promise<TransmissionOutcome> =>
  transmitRecord(STORE, clientUuid, {
    objection: (report) => (isComplete(report) ? null : FIELDS_MISSING),
    async send(report) {
      const body = buildAggregatedBody(report, userId)
      return uploadOutcome(await postSyncJson<StoredAnswer>('/aggregated', body), report)
    },
  })

let sending: Promise<void> | null = null
/** Reports whose upload failed a moment ago go too. */
let isUrgent = false

async function sendWaiting(): Promise<void> {
  for await (const report of waitingRecords(STORE))
    if (!isUnderWay(report.client_uuid) && (isUrgent || !inBackoff(report)) && inTenantScope(report))
      await transmitReport(report.client_uuid)
}

/**
 * Sends the reports that were saved without a network, or whose upload failed. `atOnce` leaves out the waits
 * after a failure: something has changed since, or somebody is looking.
 */
export async function sendWaitingReports({ atOnce = false } = {}): Promise<void> {
  if (!isOnline()) return
  isUrgent ||= atOnce
  sending ??= sendWaiting().finally(() => {
    sending = null
    isUrgent = false
  })
  return sending
}
