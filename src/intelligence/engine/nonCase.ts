/*
 * Decides whether a traveller can be released as a non-case and gives the reasons. Symptoms come
 * first: with any present the verdict stays negative and no reason is listed. Otherwise the
 * temperature and the signs ruled out are looked at, and the disposition and the warning follow
 * from the verdict.
 */
import { listOf } from './lib'
import { KEY_ABSENT_SIGNS } from './sets'
import type { EngineVitals, NonCaseVerdict } from './engineTypes'

const FEVER_FROM = 37.5
const NORMAL_FROM = 35

/** Whether nothing speaks for an illness. Any symptom makes the traveller a case. */
export function getNonCaseVerdict(
  present?: readonly string[],
  absent?: readonly string[],
  vitals: EngineVitals = {},
): NonCaseVerdict {
  const reasons: string[] = []
  let isNonCase = false
  if (listOf(present).length === 0) {
    // A reading of 0 is taken as not recorded, just like undefined.
    const temperature = vitals.temperature_c || null
    // 37.5 already counts as fever, 37.4 doesn't.
    const febrile = temperature !== null && temperature >= FEVER_FROM
    if (febrile) {
      reasons.push(
        `Fever detected (${temperature.toFixed(1)}°C) despite no other symptoms — cannot classify as non-case.`,
      )
    } else {
      isNonCase = true
      reasons.push('No symptoms confirmed present by clinical examination.')
      // A reading under 35 gets neither sentence: 34.2 is left without a remark on temperature.
      if (temperature === null)
        reasons.push('No temperature recorded — no fever detected by officer assessment.')
      else if (temperature >= NORMAL_FROM)
        reasons.push(`Temperature ${temperature.toFixed(1)}°C — within normal range.`)
    }
    if (KEY_ABSENT_SIGNS.every((id) => listOf(absent).includes(id))) {
      isNonCase = true
      reasons.push('All key febrile/infectious symptoms confirmed absent by officer.')
    }
  }
  return {
    isNonCase,
    reasons,
    recommended_syndrome: isNonCase ? 'NONE' : null,
    recommended_disposition: isNonCase ? 'RELEASED' : null,
    can_override: true,
    override_warning: isNonCase
      ? 'The algorithm classifies this as a non-case. If you believe the traveller has an illness not captured by the symptom checklist, you may override this classification and record a suspected syndrome.'
      : null,
  }
}
