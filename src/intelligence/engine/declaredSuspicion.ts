/*
 * Raises the risk part of a finished result when an officer declares a suspicion. The declared
 * disease and the recorded signs select one of three fixed declarations, which supply the level,
 * the flags and the reasoning. These are merged into a copy of the result; the alert and the
 * notification are then set in each case, and the non-case mark is removed.
 */
import { declaredId, hasAny, withFlags } from './lib'
import { riskRank } from './ihrRisk'
import { BLEED_GATED_DISEASES, DECLARATION_BLEEDING_SIGNS } from './sets'
import type { DeclaredSuspicion, EnhancedScoreResult, RiskLevel, RoutingLevel } from './engineTypes'

/** An officer's suspicion raises an alert whatever the scores say; a haemorrhagic fever needs bleeding. */

interface Declaration {
  level: RiskLevel
  flags: readonly string[]
  reasoning: string
}

const BLEEDING_VHF: Declaration = {
  level: 'CRITICAL',
  flags: ['VHF_PROTOCOL_ACTIVATED', 'NEEDS_IMMEDIATE_ISOLATION', 'NEEDS_IHR_NOTIFICATION'],
  reasoning:
    'VHF disease declared by officer with recorded bleeding evidence — CRITICAL risk and NATIONAL routing are mandatory per IHR.',
}
const VHF_WITHOUT_BLEEDING: Declaration = {
  level: 'HIGH',
  flags: ['VHF_DECLARED_BUT_BLEED_GATE_CLOSED'],
  reasoning:
    'Officer declared a VHF disease but no bleeding sign is recorded. Per executive policy 2026-05-05, the VHF bleed-gate is unconditional — declaration recorded but VHF protocol NOT activated; alert capped at HIGH / PHEOC routing.',
}
const OTHER_DISEASE: Declaration = {
  level: 'HIGH',
  flags: [],
  reasoning: 'Officer-declared clinical suspicion — alert raised regardless of score.',
}

function declarationFor(suspicion: DeclaredSuspicion, present: readonly string[]): Declaration {
  // The gate applies only to the listed diseases. For any other one the recorded signs are not
  // looked at, so declaring malaria in a bleeding traveller still gives the plain HIGH
  // declaration.
  if (!BLEED_GATED_DISEASES.has(declaredId(suspicion))) return OTHER_DISEASE
  return hasAny(present, DECLARATION_BLEEDING_SIGNS) ? BLEEDING_VHF : VHF_WITHOUT_BLEEDING
}

export function applyDeclaredSuspicion(
  result: EnhancedScoreResult,
  suspicion: DeclaredSuspicion,
  present: readonly string[],
): EnhancedScoreResult {
  const declaration = declarationFor(suspicion, present)
  const current = result.ihr_risk
  // A suspicion can be a bare id, which carries no minimum level; the level of the declaration
  // then counts.
  const level = (typeof suspicion === 'object' && suspicion.min_risk_level) || declaration.level
  // The risk never falls here: HIGH declared on a CRITICAL result leaves CRITICAL.
  const risk = riskRank(level) > riskRank(current.risk_level) ? level : current.risk_level
  /* The routing follows the declaration, also where the scores alone had asked for a higher one. */
  let routing: RoutingLevel = current.routing_level
  // Compares by identity, so declarationFor must return the shared constant and not a copy. A
  // level below HIGH changes no routing unless bleeding has opened the gate.
  if (declaration === BLEEDING_VHF || level === 'CRITICAL') routing = 'NATIONAL'
  else if (level === 'HIGH') routing = 'PHEOC'
  return {
    ...result,
    ihr_risk: {
      ...current,
      risk_level: risk,
      routing_level: routing,
      ihr_alert_required: true,
      ihr_tier: declaration === BLEEDING_VHF ? 'TIER_1_ALWAYS_NOTIFIABLE' : current.ihr_tier,
      triggered_rules: [...current.triggered_rules, 'OFFICER_DECLARED_SUSPICION'],
      reasoning: [...current.reasoning, declaration.reasoning],
    },
    suggested_risk_level: risk,
    suggested_routing: routing,
    ihr_notification_required: true,
    is_non_case: false,
    global_flags: withFlags(result.global_flags, 'OFFICER_DECLARED_SUSPICION', ...declaration.flags),
    officer_declared_suspicion: suspicion,
  }
}
