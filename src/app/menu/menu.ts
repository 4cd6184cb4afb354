import { canAccess, type Permission } from '@/access/permissions'
import type { RoleHolder } from '@/access/roles'
import type { IconName } from '@/ui/icons'

export type MenuBadge = 'alerts' | 'referrals' | 'cases'

export interface MenuItem {
  label: string
  line: string
  /** In its place while one record is pending. */
  lineOfOne?: string
  /** Missing on the item that signs out. */
  route?: string
  permission?: Permission
  icon: IconName
  badge?: { count: MenuBadge; tone: 'danger' | 'warning' }
  tag?: string
  tone?: 'accent' | 'create' | 'secondary' | 'alert' | 'danger'
  ariaLabel?: string
  elementId?: string
}

export interface MenuGroup {
  title?: string
  /** Shown when the user holds one of these; always when there are none. */
  anyOf?: readonly Permission[]
  items: readonly MenuItem[]
}

export const ROLE_LABELS: Readonly<Record<string, string>> = Object.freeze({
  POE_PRIMARY: 'Primary Officer',
  POE_SECONDARY: 'Secondary Officer',
  POE_DATA_OFFICER: 'Data Officer',
  POE_ADMIN: 'POE Admin',
  DISTRICT_SUPERVISOR: 'District Supervisor',
  PHEOC_OFFICER: 'PHEOC Officer',
  NATIONAL_ADMIN: 'National Admin',
  SCREENER: 'Screener',
})

const OPEN_ALERTS = { count: 'alerts', tone: 'danger' } as const

const MENU: readonly MenuGroup[] = [
  {
    items: [
      {
        label: 'Welcome Briefing',
        line: 'Role-aware guide · what you can do',
        route: '/welcome',
        icon: 'compass',
        tone: 'accent',
      },
      { label: 'Dashboard', line: 'Operational summary · sync status', route: '/home', icon: 'home' },
    ],
  },
  {
    title: 'POE MANAGEMENT',
    anyOf: ['admin.poes'],
    items: [
      {
        label: 'Manage POEs',
        line: 'Add · edit · assign district & PHEOC · set status',
        route: '/POEs',
        icon: 'location',
        tag: 'core',
        ariaLabel: 'Manage Points of Entry — register, configure and assign POE hierarchy',
      },
    ],
  },
  {
    title: 'DISEASE MANAGEMENT',
    anyOf: ['admin.diseases'],
    items: [
      {
        label: 'Tracked Diseases',
        line: 'Manage and view tracked diseases in the system',
        route: '/DiseaseInteligence',
        icon: 'bug',
        tag: 'core',
        ariaLabel: 'Manage and view tracked diseases in the system',
      },
    ],
  },
  {
    title: 'USER MANAGEMENT',
    anyOf: ['admin.users'],
    items: [
      {
        label: 'Manage Users',
        line: 'Create · assign role · activate / deactivate',
        route: '/Users',
        icon: 'people',
        ariaLabel: 'Manage user accounts — create users, assign roles and geographic scope',
      },
    ],
  },
  {
    title: 'SCREENING',
    items: [
      {
        label: 'Primary Screening',
        line: 'Capture traveler · temperature · symptoms',
        route: '/PrimaryScreening',
        permission: 'screening.capture',
        icon: 'scan',
        tag: '10s',
        tone: 'create',
        ariaLabel: 'Start new primary screening — ultra-fast 10-second traveler capture',
      },
      {
        label: 'Secondary Screening',
        line: 'Open referrals · pick up case · action required',
        route: '/NotificationsCenter',
        permission: 'secondary.queue',
        icon: 'medkit',
        tone: 'secondary',
        badge: { count: 'referrals', tone: 'danger' },
        ariaLabel: 'Secondary referral queue — open notifications awaiting secondary officer',
      },
      {
        label: 'Secondary Case Records',
        line: 'All cases · clinical findings · disposition',
        route: '/secondary-screening/records',
        permission: 'secondary.records',
        icon: 'folder',
        badge: { count: 'cases', tone: 'warning' },
        ariaLabel: 'Secondary screening case records — view, search and filter all cases',
      },
      {
        label: 'Primary Screening Records',
        line: 'View · search · filter · sync status',
        route: '/primary-screening/records',
        permission: 'screening.records',
        icon: 'list',
        ariaLabel: 'Primary screening records — full list with search, filters and sync state',
      },
      {
        label: 'Primary Screening Report',
        line: 'Stats · trends · symptom mix · PDF export',
        route: '/primary-screening/report',
        permission: 'screening.records',
        icon: 'chart',
        ariaLabel: 'Primary screening report — analytics and filter-aware PDF for this POE',
      },
      {
        label: 'Secondary Screening Report',
        line: 'Risk distribution · disposition · syndromes · PDF',
        route: '/secondary-screening/report',
        permission: 'secondary.records',
        icon: 'stats',
        ariaLabel: 'Secondary screening report — analytics and filter-aware PDF for this POE',
      },
      {
        label: 'Screening Intelligence',
        line: 'Surveillance · trends · referral funnel · AI signals',
        route: '/screening-dashboard',
        permission: 'screening.intelligence',
        icon: 'pulse',
        ariaLabel: 'Screening intelligence dashboard — primary and secondary surveillance analytics',
      },
      {
        label: 'Self-Screening',
        line: 'Traveller submissions · risk · health-pass status',
        route: '/self-screening',
        permission: 'self.screening.view',
        icon: 'person-circle',
        ariaLabel: 'Self-screening — traveller self-screening submissions and health-pass status',
      },
      {
        label: 'Scan Health Pass',
        line: 'Verify traveller QR pass · ISSUED / USED / REVOKED',
        route: '/self-screening/scan',
        permission: 'self.screening.view',
        icon: 'qr-code',
        ariaLabel: 'Scan health pass — verify a traveller QR self-screening pass',
      },
    ],
  },
  {
    title: 'ALERTS',
    anyOf: ['alerts.active', 'alerts.mycases', 'alerts.intelligence', 'alerts.matrix'],
    items: [
      {
        label: 'My Cases',
        line: 'Quick triage · ack · close · resolve blockers',
        route: '/my-cases',
        permission: 'alerts.mycases',
        icon: 'briefcase',
        tone: 'alert',
        badge: OPEN_ALERTS,
        ariaLabel: 'My cases — quick triage',
      },
      {
        label: 'Active Alerts',
        line: 'Open · acknowledge · escalate · route',
        route: '/alerts',
        permission: 'alerts.active',
        icon: 'alert',
        tone: 'alert',
        badge: OPEN_ALERTS,
        ariaLabel: 'Active alerts',
      },
    ],
  },
  {
    title: 'AGGREGATED DATA',
    anyOf: ['aggregated.reports', 'admin.aggregated.wizard', 'admin.poe-contacts'],
    items: [
      {
        label: 'Reports',
        line: 'Browse & submit · daily · weekly · ad-hoc',
        route: '/aggregated-data',
        permission: 'aggregated.reports',
        icon: 'document',
        tone: 'create',
      },
      {
        label: 'Submission History',
        line: 'Past reports · details · sync state',
        route: '/aggregated-data/history',
        permission: 'aggregated.history',
        icon: 'clock',
      },
      {
        label: 'Create Report Template',
        line: '5-step wizard · publish to all POEs',
        route: '/admin/aggregated-wizard',
        permission: 'admin.aggregated.wizard',
        icon: 'edit',
      },
      {
        label: 'Template Settings',
        line: 'Edit columns · retire · version',
        route: '/admin/aggregated-templates',
        permission: 'admin.aggregated.templates',
        icon: 'options',
      },
      {
        label: 'Notification Contacts',
        line: 'POE escalation · email recipients',
        route: '/admin/poe-contacts',
        permission: 'admin.poe-contacts',
        icon: 'mail',
      },
    ],
  },
  {
    title: 'SETTINGS',
    items: [
      {
        label: 'App Settings',
        line: 'Profile · sync · staff directory · preferences · help',
        route: '/settings',
        icon: 'settings',
        elementId: 'tour-anchor-settings',
        ariaLabel: 'App settings — profile, sync, staff directory, preferences, help',
      },
    ],
  },
  {
    items: [
      {
        label: 'Sign Out',
        line: '{pending} offline records stay on device',
        lineOfOne: '{pending} offline record stays on device',
        icon: 'sign-out',
        tone: 'danger',
        ariaLabel: 'Sign out — unsynced records remain on device',
      },
    ],
  },
]

/** The groups and items that this user sees. A group may be left with its title alone. */
export const menuFor = (user: RoleHolder | null | undefined): MenuGroup[] =>
  MENU.filter(({ anyOf }) => !anyOf || anyOf.some((permission) => canAccess(permission, user))).map(
    (group) => ({
      ...group,
      items: group.items.filter(({ permission }) => !permission || canAccess(permission, user)),
    }),
  )
