/*
 * Explains whether the case calls for an IHR notification, where it is routed and which rules led
 * there. The engine has already taken these decisions; this code looks up the wording for the
 * tier, the route and the rules. The routing comes from the audited case with its default applied,
 * so a route text is found even when the result named none.
 */
import type { IhrRisk, RoutingLevel } from '../../engine/engineTypes'
import type { SectionBuilder } from './auditedCase'

/**
 * Keyed by the tier type, so a tier added to the engine types fails to compile until it has a
 * text.
 */
const TIERS: Record<NonNullable<IhrRisk['ihr_tier']>, string> = {
  TIER_1_ALWAYS_NOTIFIABLE:
    'IHR TIER 1 — ALWAYS NOTIFIABLE: This disease is one of the four that IHR Annex 2 always treats as a potential PHEIC: smallpox, SARS, human influenza caused by a new subtype, and poliomyelitis (wild or vaccine-derived). One credible suspected case at a point of entry triggers mandatory notification of WHO, whatever the laboratory status.',
  TIER_2_ANNEX2:
    'IHR TIER 2 — ANNEX 2 EPIDEMIC-PRONE: This disease must be assessed with the Annex 2 decision instrument and its four questions: serious public-health impact; unusual or unexpected event; significant risk of international spread; significant risk of travel or trade restrictions. In the context of a point of entry, all four are met for this disease.',
}

/**
 * One text for each routing level, again enforced by the key type.
 */
const ROUTES: Record<RoutingLevel, string> = {
  NATIONAL:
    'NATIONAL routing: This is a potential PHEIC or an IHR Tier 1 always-notifiable disease. The National IHR Focal Point must be notified within 24 hours (IHR Article 6). The NATIONAL_ADMIN role in the Tavrin system will receive this alert.',
  PHEOC:
    'PHEOC routing: This is a Priority 2 IHR Annex 2 disease or a CRITICAL risk. The provincial public-health emergency operations centre (PHEOC) must be notified. PHEOC_OFFICER users in the Tavrin system will receive this alert.',
  DISTRICT:
    'DISTRICT routing: The case meets HIGH risk criteria without mandatory notification under IHR Tier 1 or 2. The District Surveillance Officer must be informed for local investigation and follow-up. DISTRICT_SUPERVISOR users in the Tavrin system will receive this alert.',
}

/**
 * Descriptions by rule id. The scores and limits in them are wording only and decide nothing here,
 * so they have to be kept in step with the engine by hand.
 */
const RULES = new Map([
  [
    'TIER1_ALWAYS_CRITICAL',
    'IHR Tier 1 disease in top results at score ≥20 — always a potential PHEIC by definition.',
  ],
  [
    'VHF_HIGH_CONFIDENCE',
    'VHF-family disease (Ebola/Marburg/Lassa/CCHF/RVF) at score ≥35 in top 2 — CRITICAL per IHR Annex 2.',
  ],
  ['VHF_POSSIBLE', 'VHF-family disease at score ≥20 in top 5 — HIGH risk per precautionary IHR principle.'],
  [
    'SARI_SPO2_CRITICAL',
    'SARI with SpO2 <90% — severe respiratory compromise with IHR-relevant pathogen pattern.',
  ],
  [
    'TIER2_HIGH_CONFIDENCE',
    'IHR Annex 2 disease at score ≥40 in top position — high-confidence notifiable case.',
  ],
  [
    'CRITICAL_VITALS',
    'Life-threatening vital signs meeting WHO emergency thresholds regardless of diagnosis.',
  ],
  [
    'AFP_POLIO_RISK',
    'AFP surveillance rule: single AFP case requires IHR mandatory escalation for polio exclusion.',
  ],
])

/**
 * Left out for a non-case and when nothing was ranked. The alert flag alone sets the level:
 * critical if it is set, otherwise info, whatever the risk level is.
 */
export const ihrNotification: SectionBuilder = ({ result, top, routing }) => {
  if (result.is_non_case || !top) return null
  const { risk_level, ihr_alert_required, ihr_tier, triggered_rules = [], reasoning = [] } = result.ihr_risk
  return {
    id: 'ihr_notification',
    title: '🌐 IHR NOTIFICATION & ROUTING DECISION',
    level: ihr_alert_required ? 'critical' : 'info',
    body: [
      ihr_alert_required
        ? `⚠ IHR NOTIFICATION REQUIRED — Route to: ${routing}`
        : 'Standard notification pathway — No IHR emergency notification triggered.',
      ...(ihr_tier ? [TIERS[ihr_tier]] : []),
      ROUTES[routing],
    ].join('\n\n'),
    bullets: [
      `Risk Level Assessed: ${risk_level ?? 'N/A'}`,
      `Routing Level: ${routing}`,
      `IHR Alert Required: ${ihr_alert_required ? 'YES' : 'NO'}`,
      `IHR Classification Tier: ${ihr_tier || 'Standard (No special tier)'}`,
      ...triggered_rules.map((id) => `IHR Rule Applied: ${RULES.get(id) ?? id}`),
      ...reasoning.map((text) => `Reasoning: ${text}`),
    ],
  }
}
