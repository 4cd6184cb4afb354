import { messageOf } from '@/core/errors'
import { oncePerRevision } from '@/db/changes'
import { dbCountByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { unsentAlertChanges } from './alerts/alertOutbox'
import { syncLog } from './events'
import { countWaiting, getPendingCounts, type WaitingCount } from './pendingCounts'

/* How much of the work done on this device the server does not have yet, and of which kinds. */

/** Stores whose records say by their status alone whether they wait. */
const OTHER_STORES = {
  [STORES.TRACED_CONTACTS]: 'Traced contacts',
  [STORES.AGGREGATED_SUBMISSIONS]: 'Reports',
  [STORES.POE_NOTIFICATION_CONTACTS]: 'POE contacts',
  // Some wait until their password is typed once more.
  [STORES.USERS_LOCAL]: 'User accounts',
} as const
type OtherStore = keyof typeof OTHER_STORES

export interface WaitingWork extends Pick<WaitingCount, 'label' | 'pending' | 'stuck4xx'> {
  key: WaitingCount['key'] | OtherStore | 'alert_changes'
}

const counters = (Object.keys(OTHER_STORES) as OtherStore[]).map((key) => ({
  key,
  count: oncePerRevision([key], async () => {
    const [unsynced, failed] = await Promise.all([
      dbCountByIndex(key, 'sync_status', 'UNSYNCED'),
      dbCountByIndex(key, 'sync_status', 'FAILED'),
    ])
    return { pending: unsynced + failed, stuck4xx: failed }
  }),
}))

/** Whoever tells an officer that everything has been sent, or how much has not, asks here. */
export async function countWaitingWork(): Promise<WaitingWork[]> {
  const others = counters.map(async ({ key, count }): Promise<WaitingWork> => {
    const found = await count().catch((error: unknown) => {
      syncLog('warn', `countWaitingWork ${key}`, messageOf(error))
      return { pending: 0, stuck4xx: 0 }
    })
    return { key, label: OTHER_STORES[key], ...found }
  })
  const changes = { pending: unsentAlertChanges(), stuck4xx: 0 }
  return [
    ...(await countWaiting()),
    ...(await Promise.all(others)),
    { key: 'alert_changes', label: 'Changes to alerts', ...changes },
  ]
}

export const totalWaiting = (work: readonly Pick<WaitingWork, 'pending'>[]): number =>
  work.reduce((sum, { pending }) => sum + pending, 0)

/** How many of this device's records the server has. */
export const countSynced = async (): Promise<number> =>
  (await getPendingCounts()).reduce((sum, { synced }) => sum + synced, 0)
