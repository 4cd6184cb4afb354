import { isKnownRole, isNationalAdmin, type Role, type RoleHolder } from './roles'

const EVERY_ROLE = ['*'] as const

/** Who holds a permission. `NATIONAL_ADMIN` holds every one, so an empty list means "nobody else". */
const PERMISSIONS = Object.freeze({
  dashboard: EVERY_ROLE,
  sync: EVERY_ROLE,
  directory: EVERY_ROLE,
  'capabilities-help': EVERY_ROLE,
  settings: EVERY_ROLE,
  profile: EVERY_ROLE,
  'alerts.matrix': EVERY_ROLE,
  'screening.capture': [
    'POE_PRIMARY',
    'POE_SECONDARY',
    'SCREENER',
    'POE_ADMIN',
    'POE_DATA_OFFICER',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'screening.records': EVERY_ROLE,
  'screening.intelligence': EVERY_ROLE,
  'secondary.queue': [
    'POE_PRIMARY',
    'POE_SECONDARY',
    'SCREENER',
    'POE_ADMIN',
    'POE_DATA_OFFICER',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'secondary.records': EVERY_ROLE,
  'self.screening.view': [
    'POE_ADMIN',
    'POE_PRIMARY',
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'SCREENER',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.active': [
    'POE_ADMIN',
    'POE_PRIMARY',
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'SCREENER',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.intelligence': ['POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.history': ['POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.acknowledge': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.escalate': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.close': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.reopen': ['PHEOC_OFFICER'],
  'alerts.comment': [
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'POE_ADMIN',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.evidence.upload': [
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'POE_ADMIN',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.followup.complete': [
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'POE_ADMIN',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.warroom': [
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'POE_ADMIN',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.mycases': [
    'POE_SECONDARY',
    'POE_DATA_OFFICER',
    'POE_ADMIN',
    'DISTRICT_SUPERVISOR',
    'PHEOC_OFFICER',
  ],
  'alerts.reassign': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.outcome.record': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.blocker.resolve': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'POE_SECONDARY', 'POE_DATA_OFFICER'],
  'alerts.breach.log': ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'alerts.close.override': [],
  'alerts.pheic.declare': [],
  'aggregated.reports': ['POE_DATA_OFFICER', 'POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'aggregated.history': ['POE_DATA_OFFICER', 'POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'admin.poes': [],
  'admin.diseases': [],
  'admin.aggregated.wizard': [],
  'admin.aggregated.templates': [],
  'admin.system': [],
  'admin.users': ['POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER'],
  'admin.poe-contacts': ['POE_ADMIN', 'DISTRICT_SUPERVISOR'],
} as const satisfies Record<string, readonly (Role | '*')[]>)

export type Permission = keyof typeof PERMISSIONS

export function canAccess(permission: string, user: RoleHolder | null | undefined): boolean {
  if (!user?.role_key) return false
  if (isNationalAdmin(user)) return true
  if (!isKnownRole(user.role_key) || !Object.hasOwn(PERMISSIONS, permission)) return false
  const holders: readonly string[] = PERMISSIONS[permission as Permission]
  return holders.includes('*') || holders.includes(user.role_key)
}

const ROUTED_LEVEL_ROLES: Readonly<Record<string, readonly Role[]>> = Object.freeze({
  POE: ['POE_ADMIN', 'DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'NATIONAL_ADMIN'],
  DISTRICT: ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'NATIONAL_ADMIN'],
  PHEOC: ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'NATIONAL_ADMIN'],
  NATIONAL: ['PHEOC_OFFICER', 'NATIONAL_ADMIN'],
})

/** A permission on alerts, narrowed to the roles that answer for the level the alert is routed to. */
export function canActOnRoutedAlert(
  permission: string,
  user: RoleHolder | null | undefined,
  alert: { routed_to_level?: unknown } | null | undefined,
): boolean {
  if (!canAccess(permission, user)) return false
  if (!alert?.routed_to_level || isNationalAdmin(user)) return true
  const level = String(alert.routed_to_level).toUpperCase()
  if (!Object.hasOwn(ROUTED_LEVEL_ROLES, level)) return true
  return ROUTED_LEVEL_ROLES[level]!.includes(user!.role_key as Role)
}
