import { computed, type ComputedRef } from 'vue'
import { canAccess, canActOnRoutedAlert } from '@/access/permissions'
import { isAdminLevel, isNationalAdmin, isPoeLevelRole } from '@/access/roles'
import { roleScope } from '@/access/scope'
import { useSignedInUser } from './useSignedInUser'

type RoutedAlert = { routed_to_level?: unknown } | null | undefined

/**
 * What the signed-in user's role may do. With an alert the level that it is routed to counts too; the
 * server's permission flags of a case file are a question of their own.
 */
export function useRbac() {
  const auth = useSignedInUser()
  const of = <T>(answer: (user: typeof auth.value) => T): ComputedRef<T> => computed(() => answer(auth.value))
  const canForTarget = (permission: string, alert: RoutedAlert) =>
    canActOnRoutedAlert(permission, auth.value, alert)

  return {
    auth,
    can: (permission: string, alert?: RoutedAlert): boolean =>
      alert ? canForTarget(permission, alert) : canAccess(permission, auth.value),
    canForTarget,
    isAdmin: of(isNationalAdmin),
    isSupervisor: of(isAdminLevel),
    isPoeStaff: of(isPoeLevelRole),
    scope: of(roleScope),
    role: of((user) => user.role_key ?? ''),
  }
}
