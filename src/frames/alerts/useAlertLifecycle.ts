import { computed, toValue, type ComputedRef, type MaybeRefOrGetter } from 'vue'
import { useSignedInUser } from '../useSignedInUser'
import type { AlertLifecycle } from './alertLifecycle'
import { openAlert } from './openAlert'

/**
 * The alert that a screen shows. Another id, or another officer, brings another object, and what the one
 * before still has to write goes to its own alert. A screen that is left loses its id: it keeps its alert.
 */
export function useAlertLifecycle(
  alertId: MaybeRefOrGetter<number>,
  alertUuid?: MaybeRefOrGetter<string | undefined>,
): ComputedRef<AlertLifecycle> {
  const user = useSignedInUser()
  let opened: { as: string; alert: AlertLifecycle } | null = null
  return computed(() => {
    const id = Number(toValue(alertId)) || 0
    const uuid = toValue(alertUuid)
    const as = [id, uuid, user.value.id, user.value.role_key].join('|')
    if (!opened || (id && as !== opened.as)) opened = { as, alert: openAlert(id, uuid) }
    return opened.alert
  })
}
