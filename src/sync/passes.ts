import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { storeRevision } from '@/db/changes'
import { STORES, type StoreRecord } from '@/db/schema'
import { riskWeight } from '@/records/alertRules'
import { syncLog } from './events'
import { inBackoff, type SyncedStore } from './recordState'
import {
  beginListening,
  byTurn,
  isAnswering,
  pushStore,
  unfinishedCases,
  waitingKeys,
  waitingRecords,
  type StoreTally,
} from './storePass'
import { pushAccount } from './stores/pushAccount'
import { pushAlert } from './stores/pushAlert'
import { pushCase, pushCaseHeader, pushCaseSync } from './stores/pushCase'
import { reconcileNotification } from './stores/reconcileReferral'
import { pushPrimary } from './stores/pushScreening'
import { pushTracedContact } from './stores/pushTracedContact'

/** After the screenings; what others refer to goes first. */
const DEPENDENT_PASSES = {
  notifications: () => pushStore(STORES.NOTIFICATIONS, reconcileNotification),
  secondaryP1: () => pushStore(STORES.SECONDARY_SCREENINGS, pushCaseHeader),
  secondaryP2: () => pushStore(STORES.SECONDARY_SCREENINGS, pushCaseSync, unfinishedCases(), 'p2'),
  tracedContacts: () => pushStore(STORES.TRACED_CONTACTS, pushTracedContact),
  accounts: () => pushStore(STORES.USERS_LOCAL, pushAccount),
} as const
/** In the order in which they are told. */
const PASS_NAMES = [
  'primary',
  'notifications',
  'secondaryP1',
  'secondaryP2',
  'alerts',
  'tracedContacts',
  'accounts',
] as const
type PassName = (typeof PASS_NAMES)[number]

export type FlushStatistics = Partial<Record<PassName, StoreTally>>

/** Runs a pass and adds up what it did. A store that can't be read holds up no other. */
async function run(stats: FlushStatistics, name: PassName, pass: () => Promise<StoreTally>): Promise<void> {
  const sum = stats[name]!
  try {
    const tally = await pass()
    for (const part of ['pushed', 'deferred', 'errored'] as const) sum[part] += tally[part]
  } catch (error) {
    syncLog('error', `${name} pass failed`, messageOf(error))
  }
}

/** What waits in a store; nothing where it can't be read. */
async function waitingIn<S extends SyncedStore>(store: S): Promise<StoreRecord<S>[]> {
  const found: StoreRecord<S>[] = []
  try {
    for await (const record of waitingRecords(store)) found.push(record)
  } catch (error) {
    syncLog('error', `${store} can't be read`, messageOf(error))
  }
  return found
}

type Alert = StoreRecord<'alerts'>
const byUrgency = (one: Alert, other: Alert): number =>
  riskWeight(other) - riskWeight(one) || byTurn(one.client_uuid, other.client_uuid)

const changesOfAlarms = () => [STORES.ALERTS, STORES.SECONDARY_SCREENINGS].map(storeRevision).join()

/**
 * The gravest alert first, each behind its case, which sees to its traveller. One that never went out waits for its
 * case: it is passed over where nothing has changed since the last turn, which began at `before`.
 */
async function sendAlarms(stats: FlushStatistics, before = ''): Promise<string> {
  const now = changesOfAlarms()
  const waiting = await waitingIn(STORES.ALERTS)
  if (!before) stats.alerts!.deferred += waiting.filter((alert) => inBackoff(alert)).length
  const alerts = waiting.filter((alert) => !inBackoff(alert) && (alert.sync_attempt_count || now !== before))
  for (const alert of alerts.sort(byUrgency)) {
    if (!isAnswering(STORES.ALERTS)) break
    const cases = waitingRecords(STORES.SECONDARY_SCREENINGS, [alert.secondary_screening_id ?? ''])
    await run(stats, 'secondaryP1', () => pushStore(STORES.SECONDARY_SCREENINGS, pushCase, cases))
    const itself = waitingRecords(STORES.ALERTS, [alert.client_uuid])
    await run(stats, 'alerts', () => pushStore(STORES.ALERTS, pushAlert, itself))
  }
  return now
}

const PORTION = 20

/**
 * Which screenings go next: those whose referral waits, also when it was made meanwhile, then the others. Of five one is
 * another all the same: the server may have trouble with the referred alone.
 */
async function nextScreenings(
  waiting: readonly IDBValidKey[],
  done: Set<IDBValidKey>,
): Promise<IDBValidKey[]> {
  const referrals = await waitingIn(STORES.NOTIFICATIONS)
  const referred = new Set<IDBValidKey>(
    referrals.map(({ primary_screening_id }) => primary_screening_id ?? ''),
  )
  const isNext = (key: IDBValidKey) => key && !done.has(key)
  const first = [...referred].filter(isNext).sort(byTurn)
  const others = waiting.filter((key) => isNext(key) && !referred.has(key))
  const portion = []
  for (let at = 1; at <= PORTION; at += 1) {
    const key = at % 5 && first.length ? first.shift() : (others.shift() ?? first.shift())
    if (key) portion.push(key)
  }
  for (const key of portion) done.add(key)
  return portion
}

/**
 * Sends what waits: alerts first, and again between two portions of the travellers, of whom the referred ones go
 * before the others. An alarm must not wait for hours.
 */
export async function runPasses(stats: FlushStatistics): Promise<void> {
  const store = STORES.PRIMARY_SCREENINGS
  for (const name of PASS_NAMES) stats[name] = { pushed: 0, deferred: 0, errored: 0 }
  beginListening()
  const waiting = await waitingKeys(store)
  const done = new Set<IDBValidKey>()
  let portion: IDBValidKey[]
  let turn = await sendAlarms(stats)
  do {
    portion = await nextScreenings(waiting, done)
    const screenings = waitingRecords(store, portion)
    await run(stats, 'primary', () => pushStore(store, pushPrimary, screenings))
    for (const name of Object.keys(DEPENDENT_PASSES) as (keyof typeof DEPENDENT_PASSES)[])
      await run(stats, name, DEPENDENT_PASSES[name])
    turn = await sendAlarms(stats, turn)
  } while (portion.length === PORTION && isOnline() && isAnswering(store))
}
