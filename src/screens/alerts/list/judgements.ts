import type { AlertView } from '@/db/alertTypes'
import { classifyIhrTier } from '@/records/alertRules'
import { scoreAlert717 } from '@/records/alertTimeliness'

/** Remembers what was found for an alert as long as the alert lives; a newer answer brings another object. */
function remembered<Found>(judge: (alert: AlertView) => Found): (alert: AlertView) => Found {
  const found = new WeakMap<AlertView, Found>()
  return (alert) => {
    let known = found.get(alert)
    if (known === undefined) found.set(alert, (known = judge(alert)))
    return known
  }
}

export const tierOf = remembered(classifyIhrTier)
export const scoreOf = remembered(scoreAlert717)
