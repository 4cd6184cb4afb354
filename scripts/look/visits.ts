import { canAccess } from '@/access/permissions'
import { isKnownRole, type Role } from '@/access/roles'
import { routePermission, SCREENER_ROUTES } from '@/access/routePermissions'

export interface Screen {
  name: string
  path: string
}

export interface Visit {
  role: Role
  address: string
  /** What its pictures are called. */
  picture: string
}

/** Who works where; elsewhere the first of the others who may open the screen. */
const WORKERS: readonly [RegExp, Role][] = [
  [/^\/(NotificationsCenter|secondary-screening|contact-tracing|self-screening)/, 'POE_SECONDARY'],
  [/^\/(alerts|my-cases)/, 'DISTRICT_SUPERVISOR'],
  [/^\/(aggregated-data|admin\/aggregated)/, 'POE_DATA_OFFICER'],
]
const OTHERS: readonly Role[] = ['POE_PRIMARY', 'POE_ADMIN', 'NATIONAL_ADMIN']

function mayOpen(role: Role, { name }: Screen): boolean {
  const permission = routePermission(name)
  if (role === 'SCREENER' && !SCREENER_ROUTES.has(name)) return false
  return !permission || canAccess(permission, { role_key: role })
}

function workerOf(screen: Screen): Role {
  const workers = WORKERS.filter(([path]) => path.test(screen.path)).map(([, role]) => role)
  return [...workers, ...OTHERS].find((role) => mayOpen(role, screen))!
}

/** A name in a path, "/:id(\d+)" or "/:id?" say. */
const PARAMETER = /\/:(\w+)(?:\([^)]*\))?(\??)/g

const isAddressOf = (address: string, { path }: Screen) => {
  const pattern = path.replace(PARAMETER, (_, _name, optional) => (optional ? '(/[^/]+)?' : '/[^/]+'))
  return new RegExp(`^${pattern}$`).test(address.split('?')[0]!)
}

/**
 * What the arguments ask for: addresses or names of screens, and a role. Without screens every one that
 * the role may open, or every one at all.
 */
export function visitsFor(
  args: readonly string[],
  screens: readonly Screen[],
  parameters: Readonly<Record<string, string>>,
): Visit[] {
  const role = args.map((arg) => arg.toUpperCase()).find(isKnownRole)
  const wanted = args.filter((arg) => !isKnownRole(arg.toUpperCase()))

  function visit(screen: Screen, address?: string): Visit {
    const visitor = role ?? workerOf(screen)
    const [, query = ''] = address?.split('?') ?? []
    const name = `${screen.path.replace(PARAMETER, '')} ${query}`.trim().replace(/\W+/g, '-').slice(1)
    return {
      role: visitor,
      address: address ?? screen.path.replace(PARAMETER, (_, parameter) => `/${parameters[parameter]}`),
      picture: `${name}.${visitor.toLowerCase()}`,
    }
  }

  if (!wanted.length)
    return screens.filter((screen) => !role || mayOpen(role, screen)).map((screen) => visit(screen))
  return wanted.map((arg) => {
    const named = screens.find(({ name, path }) => name === arg || path === arg)
    if (named) return visit(named)
    const screen = screens.find((each) => isAddressOf(arg, each))
    if (screen) return visit(screen, arg)
    throw new Error(`No screen is called ${arg}. There are: ${screens.map(({ path }) => path).join(', ')}`)
  })
}
