/*
 * Turns the ids of the present symptoms into one syndrome verdict with its confidence, its
 * reasoning and the criteria that were met. The rules are tried in the order in which
 * SYNDROME_RULES holds them, and the first that matches decides, so that table's order settles
 * every overlap. Only when no rule matches does the number of symptoms matter: none at all makes a
 * non-case, anything else falls to OTHER. No state is kept between calls.
 */
import { hasAny, listOf } from './lib'
import { SYNDROME_RULES } from './syndromeRules'
import type { SyndromeRule, SyndromeVerdict } from './engineTypes'

/**
 * A rule that leaves the list out sets no such condition, so the check passes. An empty list
 * passes as well, because every() holds for an empty array.
 */
const allMet = (ids: readonly string[] | undefined, present: ReadonlySet<string>): boolean =>
  !ids || ids.every((id) => present.has(id))
/**
 * As above, a list left out counts as met; only a list that is there demands a hit.
 */
const oneMet = (ids: readonly string[] | undefined, present: ReadonlySet<string>): boolean =>
  !ids || hasAny(ids, present)

/**
 * The four conditions are joined by "and". A rule with any [a, b] and requires [c] matches the
 * symptoms b and c, but not a and b. A rule without any of the four lists would match everybody,
 * even a traveller without symptoms.
 */
const matches = (rule: SyndromeRule, present: ReadonlySet<string>): boolean =>
  oneMet(rule.any, present) &&
  allMet(rule.requires, present) &&
  oneMet(rule.requires_any2, present) &&
  oneMet(rule.requires_any_extra, present)

/** Names the syndrome that the present symptoms meet. */
export function deriveWHOSyndrome(presentIds?: readonly string[]): SyndromeVerdict {
  const present = new Set(listOf(presentIds))
  // find() stops at the first match, so a broad rule placed ahead of a narrower one hides it.
  // Check the position of a new rule in the table, not just its conditions.
  const rule = SYNDROME_RULES.find((candidate) => matches(candidate, present))
  if (rule) {
    // All four lists are gathered, so the verdict can name each present sign that the rule
    // mentions, not just the one that satisfied a condition. An id that stands in two lists is
    // reported once, thanks to the Set below.
    const named = [rule.any, rule.requires, rule.requires_any2, rule.requires_any_extra].flatMap(
      (ids) => ids ?? [],
    )
    // The rule's priority serves as its id in the verdict. It takes no part in the choice above,
    // which goes by position.
    return {
      syndrome: rule.syndrome,
      confidence: rule.confidence,
      reasoning: rule.reasoning,
      who_criteria_met: [...new Set(named.filter((id) => present.has(id)))],
      rule_id: rule.priority,
    }
  }
  // The high confidence belongs to the statement that there is no case. It rests on the absence of
  // any symptom id, whatever exposures the traveller has.
  if (present.size === 0)
    return {
      syndrome: 'NONE',
      confidence: 'HIGH',
      reasoning: 'No symptoms confirmed present. This is a non-case.',
      who_criteria_met: [],
      rule_id: null,
    }
  return {
    syndrome: 'OTHER',
    confidence: 'LOW',
    reasoning:
      'Symptoms present but do not meet any WHO syndrome case definition. Further clinical assessment required.',
    who_criteria_met: [...listOf(presentIds)],
    rule_id: null,
  }
}
