import type { RouteLocationNormalized, RouteLocationRaw } from 'vue-router'
import { canAccess } from '@/access/permissions'
import { routePermission, SCREENER_ROUTES } from '@/access/routePermissions'
import { readSignedInUser } from '@/access/session'
import { emitPageEvent } from '@/core/pageEvents'

const HOME = { name: 'Home' } as const

/**
 * Sends a user home from a screen that the role may not open. With nobody signed in every screen
 * opens, beneath the sign-in card.
 */
export function routeGuard(to: Pick<RouteLocationNormalized, 'name'>): true | RouteLocationRaw {
  const user = readSignedInUser()
  const target = to.name
  if (!user.id || typeof target !== 'string') return true
  if (user.role_key === 'SCREENER' && !SCREENER_ROUTES.has(target)) return HOME
  const permission = routePermission(target)
  if (!permission || canAccess(permission, user)) return true
  emitPageEvent('rbac-denied', { route: target, perm: permission })
  return target === HOME.name ? true : HOME
}
