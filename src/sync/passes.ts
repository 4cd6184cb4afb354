import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { STORES } from '@/db/schema'
import { syncLog } from './events'
import { pushStore, unfinishedCases, waitingKeys, waitingRecords, type StoreTally } from './storePass'
import { pushAccount } from './stores/pushAccount'
import { pushAlert } from './stores/pushAlert'
import { pushCaseHeader, pushCaseSync } from './stores/pushCase'
import { reconcileNotification } from './stores/reconcileReferral'
import { pushPrimary } from './stores/pushScreening'
import { pushTracedContact } from './stores/pushTracedContact'

/** After the screenings; what others refer to goes first. */
const DEPENDENT_PASSES = {
  notifications: () => pushStore(STORES.NOTIFICATIONS, reconcileNotification),
  secondaryP1: () => pushStore(STORES.SECONDARY_SCREENINGS, pushCaseHeader),
  secondaryP2: () => pushStore(STORES.SECONDARY_SCREENINGS, pushCaseSync, unfinishedCases(), 'p2'),
  alerts: () => pushStore(STORES.ALERTS, pushAlert),
  tracedContacts: () => pushStore(STORES.TRACED_CONTACTS, pushTracedContact),
  accounts: () => pushStore(STORES.USERS_LOCAL, pushAccount),
} as const
type PassName = 'primary' | keyof typeof DEPENDENT_PASSES

export type FlushStatistics = Partial<Record<PassName, StoreTally>>

/** Runs a pass and adds up what it did. A store that can't be read holds up no other. */
async function run(stats: FlushStatistics, name: PassName, pass: () => Promise<StoreTally>): Promise<void> {
  const sum = (stats[name] ??= { pushed: 0, deferred: 0, errored: 0 })
  try {
    const tally = await pass()
    for (const part of ['pushed', 'deferred', 'errored'] as const) sum[part] += tally[part]
  } catch (error) {
    syncLog('error', `${name} pass failed`, messageOf(error))
  }
}

const pushScreenings = (keys: readonly IDBValidKey[]) =>
  pushStore(STORES.PRIMARY_SCREENINGS, pushPrimary, waitingRecords(STORES.PRIMARY_SCREENINGS, keys))

/** The screenings whose referral waits, but for those that have had their turn. */
async function referredScreenings(done: Set<string>): Promise<string[]> {
  const found: string[] = []
  for await (const { primary_screening_id: key } of waitingRecords(STORES.NOTIFICATIONS))
    if (key && !done.has(key)) found.push(key)
  for (const key of found) done.add(key)
  return found
}

const SHORT_QUEUE = 40
const PORTION = 20

/**
 * Sends what waits, store by store. In a long queue referred travellers, their cases and alerts go first, and
 * again between two portions of the others: a fever found meanwhile must not wait for hours.
 */
export async function runPasses(stats: FlushStatistics): Promise<void> {
  const runDependent = async () => {
    for (const name of Object.keys(DEPENDENT_PASSES) as (keyof typeof DEPENDENT_PASSES)[])
      await run(stats, name, DEPENDENT_PASSES[name])
  }
  const keys = await waitingKeys(STORES.PRIMARY_SCREENINGS)
  if (keys.length <= SHORT_QUEUE) {
    await run(stats, 'primary', () => pushScreenings(keys))
    return runDependent()
  }
  const referred = new Set<string>()
  for (let at = 0; ; at += PORTION) {
    await run(stats, 'primary', async () => pushScreenings(await referredScreenings(referred)))
    await runDependent()
    if (at >= keys.length || !isOnline()) return
    await run(stats, 'primary', () => pushScreenings(keys.slice(at, at + PORTION)))
  }
}
