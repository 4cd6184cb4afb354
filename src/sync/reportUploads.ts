import { STORES } from '@/db/schema'
import { syncAggregated } from './manual/pushes'
import { inTenantScope } from './recordState'
import { waitingRecords } from './storePass'
import { isOnline } from './triggers'
import { isUnderWay } from './turns'

const FIRST_WAIT_MS = 5000
const LONGEST_WAIT_MS = 5 * 60_000

/** Reports that could not be sent, and when to try again. */
const putOff = new Map<string, { waitMs: number; until: number }>()

async function sendWaiting(): Promise<void> {
  for await (const report of waitingRecords(STORES.AGGREGATED_SUBMISSIONS)) {
    const { client_uuid } = report
    const delay = putOff.get(client_uuid)
    if (isUnderWay(client_uuid) || (delay && Date.now() < delay.until) || !inTenantScope(report)) continue
    if ((await syncAggregated(report)) === true) putOff.delete(client_uuid)
    else {
      const waitMs = Math.min(delay ? delay.waitMs * 2 : FIRST_WAIT_MS, LONGEST_WAIT_MS)
      putOff.set(client_uuid, { waitMs, until: Date.now() + waitMs })
    }
  }
}

let sending: Promise<void> | null = null

/**
 * Sends the reports that were saved without a network, or whose upload failed. `atOnce` leaves out the waits
 * after a failure: something has changed since, or somebody is looking.
 */
export async function sendWaitingReports({ atOnce = false } = {}): Promise<void> {
  if (!isOnline()) return
  if (atOnce) putOff.clear()
  sending ??= sendWaiting().finally(() => (sending = null))
  return sending
}
