import type { AlertLevel, TriageOverride } from '../knowledge/knowledgeTypes'

/** Hard rules that fire on red-flag patterns before any disease is scored. */

export interface FiredOverrides {
  ids: string[]
  /** Net points by disease id. */
  boosts: Map<string, number>
  /** Set when a rule asks for more than "medium": it replaces the diseases' own levels. */
  forcedLevel: AlertLevel | null
}

const LADDER: readonly AlertLevel[] = ['medium', 'high', 'critical']

function fires(rule: TriageOverride, present: ReadonlySet<string>, exposures: ReadonlySet<string>): boolean {
  if (rule.applies_to_tiers) return false
  if (rule.when_all) {
    const all = rule.when_all.every((id) => present.has(id))
    return all && (!rule.and_any || rule.and_any.some((id) => present.has(id) || exposures.has(id)))
  }
  return rule.when_any?.some((id) => present.has(id)) ?? false
}

export function fireOverrides(
  rules: readonly TriageOverride[],
  present: ReadonlySet<string>,
  exposures: ReadonlySet<string>,
): FiredOverrides {
  const ids: string[] = []
  const boosts = new Map<string, number>()
  let forced = 0
  const add = (id: string, points: number) => boosts.set(id, (boosts.get(id) ?? 0) + points)
  for (const { rule_id, effect } of rules.filter((rule) => fires(rule, present, exposures))) {
    ids.push(rule_id)
    for (const [id, points] of Object.entries(effect.boost_diseases ?? {})) add(id, points)
    for (const [id, points] of Object.entries(effect.penalize_diseases ?? {})) add(id, -points)
    if (effect.force_alert_level) forced = Math.max(forced, LADDER.indexOf(effect.force_alert_level))
  }
  return { ids, boosts, forcedLevel: forced > 0 ? LADDER[forced]! : null }
}
