import type { RouteLocationNormalized, RouteLocationRaw } from 'vue-router'
import { canAccess } from '@/access/permissions'
import { routePermission, SCREENER_ROUTES } from '@/access/routePermissions'
import { readSignedInUser } from '@/access/session'
import { emitPageEvent } from '@/core/pageEvents'
import { isOthersEntry } from './historyEntries'

const HOME = { name: 'Home' } as const

/**
 * Sends a user home from a screen that the role may not open, and from one that another officer had open
 * on this phone. With nobody signed in every screen opens, beneath the sign-in card.
 */
export function routeGuard(to: Pick<RouteLocationNormalized, 'name' | 'fullPath'>): true | RouteLocationRaw {
  const user = readSignedInUser()
  const target = to.name
  if (!user.id || typeof target !== 'string') return true
  if (target !== HOME.name && isOthersEntry(to)) return { ...HOME, replace: true }
  if (user.role_key === 'SCREENER' && !SCREENER_ROUTES.has(target)) return HOME
  const permission = routePermission(target)
  if (!permission || canAccess(permission, user)) return true
  emitPageEvent('rbac-denied', { route: target, perm: permission })
  return target === HOME.name ? true : HOME
}
