import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { buildAggregatedBody } from '@/records/aggregatedBody'
import { inBackoff, inTenantScope, markAttempting, markFailed, markSynced } from './recordState'
import { waitingRecords } from './storePass'
import { inTurn, isUnderWay } from './turns'
import { isLasting, uploadOutcome, type StoredAnswer, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.AGGREGATED_SUBMISSIONS

export type ReportOutcome =
  | UploadOutcome
  /** It can't be sent as it is. */
  | { kind: 'unsent'; why: string }

/** The server files a report under its post and its period. */
const isComplete = ({ poe_code, period_start, period_end }: AggregatedSubmission) =>
  Boolean(poe_code && period_start && period_end)

async function transmit(clientUuid: string, userId: number | null | undefined): Promise<ReportOutcome> {
  const stored = await dbGet(STORE, clientUuid)
  if (!stored) return { kind: 'unsent', why: 'The record is no longer on this device' }
  const known = serverIdOf(stored)
  if (known && !hasUnsentWork(stored)) return { kind: 'stored', id: known }
  if (!isComplete(stored)) {
    await markFailed(STORE, stored, 'Pre-flight: required fields missing')
    return { kind: 'unsent', why: 'Pre-flight validation failed' }
  }
  const sent = await markAttempting(STORE, stored)
  if (!sent) return { kind: 'unsent', why: 'The record was edited meanwhile' }
  const body = buildAggregatedBody(sent, userId)
  const result = await requestJson<StoredAnswer>('/aggregated', {
    body,
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const outcome = uploadOutcome(result, sent)
  if (outcome.kind === 'stored') await markSynced(STORE, sent, { id: outcome.id, server_id: outcome.id })
  else await markFailed(STORE, sent, outcome.why, { is4xx: isLasting(outcome) })
  return outcome
}

/**
 * Carries a report to the server and marks on it what became of that, for its form, the sync centre and the sync
 * engine alike. It never rejects.
 */
export const transmitReport = (clientUuid: string, userId = readSignedInUser().id): Promise<ReportOutcome> =>
  inTurn(clientUuid, () => transmit(clientUuid, userId)).catch((error: unknown) => ({
    kind: 'unsent',
    why: messageOf(error),
  }))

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
