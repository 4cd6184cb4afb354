/*
 * Picks the guide links that the welcome screen offers a user. Most roles get the general list,
 * cut down to the entries whose permission they hold; a screener gets a single link of its own
 * instead. The filter keeps the order of the list, so that order is also the order of display.
 */
import { canAccess, type Permission } from '@/access/permissions'
import type { RoleHolder } from '@/access/roles'

export interface WelcomeGuideLink {
  id: string
  emoji: string
  title: string
  description: string
  route: string
  /**
   * Left out where no permission is needed; such a guide passes the filter even for a user without
   * a role.
   */
  perm?: Permission
}

const GUIDES: readonly WelcomeGuideLink[] = [
  {
    id: 'capabilities',
    emoji: '🧭',
    title: 'What this device can do',
    description: 'Open the Capabilities & Help explorer — probe every plugin, replay tours, see status.',
    route: '/capabilities-help',
  },
  {
    id: 'g-primary',
    emoji: '🩺',
    title: 'Run your first primary screen',
    description: 'Direction → temp → symptoms → refer. The capture loop is under 20 seconds per traveller.',
    route: '/PrimaryScreening',
    perm: 'screening.capture',
  },
  {
    id: 'g-secondary',
    emoji: '📋',
    title: 'Pick up a secondary referral',
    description: 'Open the queue, work criticals first, complete the WHO/IHR investigation.',
    route: '/NotificationsCenter',
    perm: 'secondary.queue',
  },
  {
    id: 'g-agg',
    emoji: '📑',
    title: 'File an aggregated report',
    description: 'Browse published templates, fill the fields, submit. Offline-safe.',
    route: '/aggregated-data',
    perm: 'aggregated.reports',
  },
  {
    id: 'g-alerts',
    emoji: '🚨',
    title: 'Read the active alerts',
    description: 'Open IHR-grade alerts in your scope — see why each fired and the disposition timeline.',
    route: '/alerts',
    perm: 'alerts.active',
  },
  {
    id: 'g-sync',
    emoji: '🔄',
    title: 'Push your offline queue',
    description: 'Capture never blocks. When you reconnect, push the queue from the Sync Centre.',
    route: '/sync',
    perm: 'sync',
  },
]

/**
 * Shares the id `g-alerts` with the general entry but has its own wording. It needs no `perm`,
 * because it never goes through the filter.
 */
const SCREENER_GUIDE: WelcomeGuideLink = {
  id: 'g-alerts',
  emoji: '🚨',
  title: 'Monitor active alerts',
  description: 'View IHR-grade alerts in your scope — see status, who is responding, and the full timeline.',
  route: '/alerts',
}

/**
 * The screener's case is decided before permissions are looked at, so what `canAccess` says has no
 * effect on that role's guide.
 */
export const buildWelcomeGuides = (user: RoleHolder): readonly WelcomeGuideLink[] =>
  user.role_key === 'SCREENER'
    ? [SCREENER_GUIDE]
    : GUIDES.filter(({ perm }) => !perm || canAccess(perm, user))
