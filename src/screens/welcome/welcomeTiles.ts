/*
 * Holds the catalogue of destinations on the welcome screen and divides it for one user.
 * Permissions decide which tiles are visible, with a further limit for screeners; the role pins
 * then only decide in which of the two lists a visible tile lands. Badges are functions of the
 * summary counts, so the catalogue stays constant and whoever draws a tile calls its badge with
 * the figures of the moment.
 */
import { canAccess, type Permission } from '@/access/permissions'
import type { Role, RoleHolder } from '@/access/roles'
import type { IconName } from '@/ui/icons'
import type { SummaryCounts } from './homeSummary'

export interface TileBadge {
  text: string
  /**
   * 'red' is for critical items, 'warn' for a plain count of things waiting.
   */
  badgeTone: 'red' | 'warn'
}

export interface WelcomeTile {
  id: string
  /**
   * Checked against the user before the pin is looked at: pinning a tile to a role does not make
   * it visible to that role.
   */
  perm: Permission
  route: string
  title: string
  description: string
  icon: IconName
  /** The roles whose daily work this is. */
  role_pin?: readonly Role[]
  /**
   * Left out for a tile that never has a badge; null means that there is nothing to show at these
   * counts.
   */
  badge?: (counts: SummaryCounts) => TileBadge | null
}

/**
 * Gives null for 0 and also for NaN, which the stored summary can yield, so neither is ever
 * printed. Without `text` the bare number is shown.
 */
const whenAny = (count: number, text = String(count)): TileBadge | null =>
  count > 0 ? { text, badgeTone: 'warn' } : null

/**
 * Critical items hide the number of open ones: 2 critical of 9 open gives '2 CRIT' in red, while 0
 * of 9 gives '9' as a warning. If both are 0, there is no badge.
 */
const criticalFirst = (critical: number, open: number): TileBadge | null =>
  critical > 0 ? { text: `${critical} CRIT`, badgeTone: 'red' } : whenAny(open)

/**
 * Filtering keeps this order, so an entry's place here is also its place within either list on the
 * screen. The ids are compared in the tests.
 */
const WELCOME_TILES: readonly WelcomeTile[] = [
  {
    id: 'primary-capture',
    perm: 'screening.capture',
    route: '/PrimaryScreening',
    title: 'Primary Screening',
    description: 'Capture travellers — direction, temperature, symptoms, referrals.',
    icon: 'scan',
    role_pin: ['POE_PRIMARY', 'SCREENER', 'POE_ADMIN'],
  },
  {
    id: 'primary-records',
    perm: 'screening.records',
    route: '/primary-screening/records',
    title: 'Primary Records',
    description: 'Your station register, filtered by day / symptom / sync status.',
    icon: 'list',
    role_pin: ['POE_PRIMARY', 'SCREENER', 'POE_ADMIN'],
  },
  {
    id: 'secondary-queue',
    perm: 'secondary.queue',
    route: '/NotificationsCenter',
    title: 'Secondary Queue',
    description: 'Referral queue from primary stations. Work criticals first.',
    icon: 'queue',
    role_pin: ['POE_SECONDARY'],
    badge: ({ criticalReferrals, openReferrals }) => criticalFirst(criticalReferrals, openReferrals),
  },
  {
    id: 'secondary-records',
    perm: 'secondary.records',
    route: '/secondary-screening/records',
    title: 'Case Records',
    description: 'Every full secondary case — disease screens, dispositions.',
    icon: 'clipboard',
    role_pin: ['POE_SECONDARY'],
    // Passes its own text, so 3 cases show as '3 active' and not as a bare 3.
    badge: ({ activeCases }) => whenAny(activeCases, `${activeCases} active`),
  },
  {
    id: 'alerts-active',
    perm: 'alerts.active',
    route: '/alerts',
    title: 'Active Alerts',
    description: 'Current IHR-grade alerts visible in your scope.',
    icon: 'bell',
    role_pin: ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'POE_ADMIN'],
    // Uses the same rule as the referral queue, but with the alert counts.
    badge: ({ criticalAlerts, openAlerts }) => criticalFirst(criticalAlerts, openAlerts),
  },
  {
    id: 'alerts-mycases',
    perm: 'alerts.mycases',
    route: '/my-cases',
    title: 'My Cases',
    description: 'Your personal triage queue — ack, close, and escalate in one tap.',
    icon: 'flash',
    role_pin: [
      'POE_SECONDARY',
      'POE_DATA_OFFICER',
      'POE_ADMIN',
      'DISTRICT_SUPERVISOR',
      'PHEOC_OFFICER',
      'NATIONAL_ADMIN',
    ],
    // Counts the open alerts of the summary, the same figure that Active Alerts falls back to. It
    // has no critical form, so it stays a 'warn' badge even where that tile turns red.
    badge: ({ openAlerts }) => whenAny(openAlerts),
  },
  {
    id: 'alerts-matrix',
    perm: 'alerts.matrix',
    route: '/alerts/matrix',
    title: 'IHR Matrix',
    description: 'WHO IHR Annex-2 reference — no PII, always available.',
    icon: 'shield',
  },
  {
    id: 'intel-dashboard',
    perm: 'screening.intelligence',
    route: '/screening-dashboard',
    title: 'Screening Intelligence',
    description: 'Analytics across primary + secondary in your scope.',
    icon: 'chart',
    role_pin: ['POE_DATA_OFFICER', 'POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  },
  {
    id: 'aggregated-hub',
    perm: 'aggregated.reports',
    route: '/aggregated-data',
    title: 'Aggregated Reports',
    description: 'Submit published aggregate templates (daily, weekly, event).',
    icon: 'pie-chart',
    role_pin: ['POE_DATA_OFFICER'],
  },
  {
    id: 'aggregated-history',
    perm: 'aggregated.history',
    route: '/aggregated-data/history',
    title: 'Report History',
    description: 'Every aggregated submission with status + revisions.',
    icon: 'book',
  },
  {
    id: 'admin-users',
    perm: 'admin.users',
    route: '/Users',
    title: 'User Management',
    description: 'Provision, deactivate, and scope users in your area.',
    icon: 'people',
    role_pin: ['POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  },
  {
    id: 'admin-poe-contacts',
    perm: 'admin.poe-contacts',
    route: '/admin/poe-contacts',
    title: 'POE Contacts',
    description: 'Notification roster for your POE.',
    icon: 'call',
    role_pin: ['POE_ADMIN'],
  },
  {
    id: 'admin-poes',
    perm: 'admin.poes',
    route: '/POEs',
    title: 'POE Registry',
    description: 'Manage points of entry across Quelari.',
    icon: 'building',
    role_pin: ['NATIONAL_ADMIN'],
  },
  {
    id: 'admin-agg-templates',
    perm: 'admin.aggregated.templates',
    route: '/admin/aggregated-templates',
    title: 'Aggregated Templates',
    description: 'Build and publish the aggregate forms field teams fill in.',
    icon: 'clipboard',
    role_pin: ['NATIONAL_ADMIN'],
  },
  {
    id: 'admin-agg-wizard',
    perm: 'admin.aggregated.wizard',
    route: '/admin/aggregated-wizard',
    title: 'Template Wizard',
    description: 'Design a new aggregated template step-by-step.',
    icon: 'flash',
  },
  {
    id: 'admin-diseases',
    perm: 'admin.diseases',
    route: '/DiseaseInteligence',
    title: 'Disease Intelligence',
    description: 'Browse the full WHO/IHR disease catalogue powering triage.',
    icon: 'shield',
  },
  {
    id: 'directory',
    perm: 'directory',
    route: '/directory',
    title: 'Staff Directory',
    description: 'Reach anyone in your scope — one tap to call.',
    icon: 'call',
  },
  {
    id: 'sync',
    perm: 'sync',
    route: '/sync',
    title: 'Sync Centre',
    description: 'Queue · history · failed retries — push on tap.',
    icon: 'sync',
    // Appears from the first unsent record on; the limit of 20 in the insights changes only the
    // tone of their line.
    badge: ({ pending }) => whenAny(pending),
  },
  {
    id: 'profile',
    perm: 'profile',
    route: '/profile',
    title: 'My Profile',
    description: 'Your account, POE assignment and permissions.',
    icon: 'person-circle',
  },
  {
    id: 'settings',
    perm: 'settings',
    route: '/settings',
    title: 'Settings',
    description: 'Capabilities, lock, haptics, and sync preferences.',
    icon: 'settings',
  },
  {
    id: 'capabilities',
    perm: 'capabilities-help',
    route: '/capabilities-help',
    title: 'Capabilities & Help',
    description: 'Everything this device can do, with live probes + tours.',
    icon: 'compass',
  },
]

/**
 * The widest choice that a screener can get, whatever else `canAccess` allows. The tiles behind
 * these two permissions are not pinned to SCREENER, so that role's tiles all land in the secondary
 * list. A further permission here would open its tile to screeners, in the primary list if the
 * tile is pinned to them.
 */
const SCREENER_PERMISSIONS: readonly Permission[] = ['alerts.active', 'alerts.matrix']

/** The user's destinations: first the role's daily work, then the rest. */
export function buildWelcomeTiles(user: RoleHolder): { primary: WelcomeTile[]; secondary: WelcomeTile[] } {
  const isScreener = user.role_key === 'SCREENER'
  // Both conditions must hold for a screener: the list above narrows the permissions and cannot
  // grant one. For other roles `canAccess` alone decides.
  const visible = WELCOME_TILES.filter(
    ({ perm }) => canAccess(perm, user) && (!isScreener || SCREENER_PERMISSIONS.includes(perm)),
  )
  // A tile without pins gives undefined, which `Boolean` turns into false. The cast only satisfies
  // the compiler: a missing or unknown role matches no pin, so all of that user's visible tiles
  // are secondary.
  const isPinned = ({ role_pin }: WelcomeTile) => Boolean(role_pin?.includes(user.role_key as Role))
  // Both lists use the same test on the same tiles, so each visible tile lands in exactly one of
  // them. For NATIONAL_ADMIN that makes 3 pinned and 18 others.
  return { primary: visible.filter(isPinned), secondary: visible.filter((tile) => !isPinned(tile)) }
}
