/*
 * Builds the section on what staff must do now. Its bullets run from emergency protocols through
 * the disease's own point-of-entry action and the IHR notification to clinical actions and
 * laboratory tests. Protocols depend on global flags, notification on the alert flag and tier, and
 * the rest mainly on the profile of the leading disease. When that profile has no actions, the
 * risk level picks a general list.
 */
import type { IhrRisk, RiskLevel } from '../../engine/engineTypes'
import type { ReportCase, SectionBuilder } from './reportCase'

/**
 * Shared by the CRITICAL and HIGH entries below, so an edit here changes both.
 */
const REFERRAL = [
  'Transfer to designated health facility with isolation capacity',
  'Collect clinical specimens before antibiotics/antivirals if possible',
  'Document all close contacts on the conveyance and at the POE',
  'Initiate contact tracing per IDSR protocol',
]

/** For a disease that brings no actions of its own. */
const ACTIONS_BY_RISK: Record<RiskLevel, readonly string[]> = {
  CRITICAL: REFERRAL,
  HIGH: REFERRAL,
  MEDIUM: [
    'Refer to health facility for clinical assessment and laboratory testing',
    'Provide traveller with health information card and follow-up instructions',
    'Record traveller contact details for potential follow-up',
  ],
  LOW: [
    'Health advice provided to traveller',
    'Advise to seek medical attention if symptoms worsen within 48–72 hours',
    'Provide emergency contact number for POE health facility',
  ],
}

/**
 * An entry applies when at least one of its flags is set, and its lines are printed once even if
 * both are. Entries keep the order of this table, so a new protocol belongs at the place where it
 * should be read.
 */
const PROTOCOLS: readonly { flags: readonly string[]; lines: readonly string[] }[] = [
  {
    flags: ['VHF_PROTOCOL_ACTIVATED', 'NEEDS_IMMEDIATE_ISOLATION'],
    lines: [
      '  🔴 IMMEDIATE — FULL PPE AND ISOLATION:',
      '     Isolate the traveller immediately in a single room. Staff wear full PPE: N95 or PAPR respirator, face shield, disposable gown, double gloves and boot covers. NEVER return the traveller to the general screening area.',
      '     IHR basis: Article 23(1)(a), health measures including medical examination; Article 43, additional measures justified by a specific risk.',
    ],
  },
  {
    flags: ['AFP_SURVEILLANCE_ACTIVATED'],
    lines: [
      '  🔴 IMMEDIATE — AFP SURVEILLANCE PROTOCOL:',
      '     Collect 2 stool specimens at least 24 hours apart, within 14 days of the onset of paralysis (WHO GPEI). Contact the District Surveillance Officer IMMEDIATELY. One confirmed case of wild poliovirus is a PHEIC.',
    ],
  },
  {
    flags: ['BIOTERRORISM_PROTOCOL_ACTIVATED', 'BIOTERRORISM_ASSESSMENT_REQUIRED'],
    lines: [
      '  🔴 MAXIMUM SECURITY — BIOTERRORISM ASSESSMENT:',
      '     Activate the national health-security emergency protocol. Notify the national IHR focal point, the national surveillance authority AND law enforcement. Do not discuss the case with any unauthorised person. Preserve travel documents and belongings as evidence.',
    ],
  },
]

/**
 * The tier is tested before the risk, so a Tier 1 disease keeps its 24-hour line even at LOW risk.
 * The risk matters only when neither tier matches.
 */
function notificationLine(tier: IhrRisk['ihr_tier'] | undefined, risk: RiskLevel): string {
  if (tier === 'TIER_1_ALWAYS_NOTIFIABLE')
    return '     Tier 1 — WHO notification within 24 hours. Use the IHR Event Information System (EIS). The National IHR Focal Point must be notified immediately.'
  if (tier === 'TIER_2_ANNEX2')
    return '     Tier 2 — Apply the four-question Annex 2 decision instrument. If ≥2 questions are YES, notify the National IHR Focal Point within 24 hours.'
  // With no matching tier, CRITICAL gives 24 hours, and HIGH, MEDIUM and LOW give 48.
  const hours = risk === 'CRITICAL' ? 24 : 48
  return `     Standard public health notification — report through the national IDSR system within ${hours} hours.`
}

function tests({ topRecord, top }: ReportCase): string[] {
  // Covers a missing profile, a missing list and an empty list, so the heading does not appear
  // without tests beneath it.
  if (!topRecord?.recommended_tests?.length) return []
  return [
    `\n  🔬 RECOMMENDED LABORATORY TESTS (${top?.name ?? ''}):`,
    ...topRecord.recommended_tests.map((test) => `     → ${test}`),
    '     ⚠ Laboratory confirmation is required to elevate classification from SUSPECTED to CONFIRMED. Clinical probability scoring supports triage decisions — it does not replace laboratory diagnosis.',
  ]
}

export const requiredActions: SectionBuilder = (report) => {
  const { result, top, topRecord, routing } = report
  // The default steps in only when risk_level is undefined. MEDIUM then drives the severity, the
  // fallback actions and the notification deadline, and it is also the level printed in the
  // paragraph.
  const { risk_level: risk = 'MEDIUM', ihr_alert_required, ihr_tier } = result.ihr_risk
  const poeAction = topRecord?.who_case_definition?.poe_action
  // An empty immediate_actions list counts as having none. The disease's own actions replace the
  // general list; the two are not merged.
  const actions = topRecord?.immediate_actions.length ? topRecord.immediate_actions : ACTIONS_BY_RISK[risk]
  // MEDIUM and LOW share the severity 'moderate', so this section does not go lower than that.
  return {
    id: 'required_actions',
    title: '8. REQUIRED ACTIONS & CLINICAL URGENCY',
    severity: risk === 'CRITICAL' ? 'critical' : risk === 'HIGH' ? 'high' : 'moderate',
    icon: '🚨',
    paragraphs: [
      `The following actions are indicated based on the clinical assessment, IHR risk level (${risk}), and the specific disease signal. Actions are ordered by urgency. They rest on the WHO AFRO IDSR 2021 action protocols, IHR 2005 Articles 18 and 23, and disease-specific WHO fact sheets.`,
    ],
    bullets: [
      ...PROTOCOLS.filter(({ flags }) => flags.some((flag) => result.global_flags.includes(flag))).flatMap(
        ({ lines }) => lines,
      ),
      ...(poeAction ? [`  🔴 DISEASE-SPECIFIC POE ACTION (${top?.name ?? ''}):`, `     ${poeAction}`] : []),
      ...(ihr_alert_required
        ? ['\n  📢 IHR NOTIFICATION REQUIRED:', `     Route to: ${routing}`, notificationLine(ihr_tier, risk)]
        : []),
      '\n  📋 CLINICAL ACTIONS:',
      ...actions.map((action) => `     → ${action}`),
      ...tests(report),
    ],
  }
}
