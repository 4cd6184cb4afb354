import { readonly, ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { isInUserScope } from '@/access/scope'
import { onPageEvent } from '@/core/pageEvents'
import { oncePerRevision } from '@/db/changes'
import type { AlertView } from '@/db/alertTypes'
import { dbGetByIndex } from '@/db/operations'
import { STORES, type StoreIndex, type StoreName, type StoreRecord } from '@/db/schema'
import { alertWithUnsent } from '@/sync/alerts/alertChanges'
import { queue } from '@/sync/alerts/alertQueue'
import type { MenuBadge } from './menu'

const COUNT_EVERY_MS = 12_000

/** Open records in scope. */
async function countOpen<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  statuses: readonly string[],
  counts: (record: StoreRecord<S>) => boolean = () => true,
): Promise<number> {
  const user = readSignedInUser()
  const found = await Promise.all(statuses.map((status) => dbGetByIndex(store, index, status)))
  return found.flat().filter((record) => counts(record) && isInUserScope(record as object, user)).length
}

const scopeOfUser = () => {
  const { id, role_key, poe_code, district_code, pheoc_code, country_code } = readSignedInUser()
  return [id, role_key, poe_code, district_code, pheoc_code, country_code].join('|')
}

const counters: Record<MenuBadge, () => Promise<number>> = {
  alerts: oncePerRevision(
    [STORES.ALERTS],
    () =>
      countOpen(
        STORES.ALERTS,
        'status',
        ['OPEN'],
        (alert) => alertWithUnsent(alert as unknown as AlertView).status === 'OPEN',
      ),
    () => [scopeOfUser(), ...queue.value.map(({ id }) => id)].join(),
  ),
  referrals: oncePerRevision(
    [STORES.NOTIFICATIONS],
    () =>
      countOpen(
        STORES.NOTIFICATIONS,
        'status',
        ['OPEN', 'IN_PROGRESS'],
        (record) => record.notification_type === 'SECONDARY_REFERRAL',
      ),
    scopeOfUser,
  ),
  cases: oncePerRevision(
    [STORES.SECONDARY_SCREENINGS],
    () => countOpen(STORES.SECONDARY_SCREENINGS, 'case_status', ['OPEN', 'IN_PROGRESS']),
    scopeOfUser,
  ),
}

const counts = ref<Record<MenuBadge, number>>({ alerts: 0, referrals: 0, cases: 0 })
export const menuBadges = readonly(counts)

export async function countMenuBadges(): Promise<void> {
  await Promise.all(
    (Object.keys(counters) as MenuBadge[]).map(async (badge) => {
      // What can't be read counts as none until the next time.
      counts.value[badge] = await counters[badge]().catch(() => 0)
    }),
  )
}

/** Counts now, every 12 s and whenever something may have changed, for the life of the page. */
export function startMenuBadges(): void {
  const count = () => void countMenuBadges()
  count()
  setInterval(count, COUNT_EVERY_MS)
  window.addEventListener('focus', count)
  window.addEventListener('online', count)
  onPageEvent('sync-engine:flush-end', count)
  onPageEvent('sync-engine:primary-synced', count)
  onPageEvent('sync-engine:secondary-phase2', count)
  onPageEvent('sync-engine:alert-synced', count)
}
