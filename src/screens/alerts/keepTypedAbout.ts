import { toValue, type MaybeRefOrGetter } from 'vue'
import type { AlertLifecycle } from '@/frames/alerts/alertLifecycle'
import { keepTyped } from '@/frames/keepTyped'

/** `keepTyped` for a form about one alert, as soon as it is known which one that is. */
export function keepTypedAbout(
  alert: () => AlertLifecycle,
  form: MaybeRefOrGetter<string | null>,
  values: MaybeRefOrGetter<object>,
  isTyped?: () => boolean,
  startedFrom?: () => object,
): void {
  const name = () => {
    const { id, caseFile } = alert()
    return caseFile && toValue(form) && `${toValue(form)} ${caseFile.alert?.client_uuid ?? id}`
  }
  keepTyped(name, values, isTyped, startedFrom)
}
