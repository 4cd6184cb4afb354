/*
 * Reads an alert's own fields to tell what tier of disease it points to, whether it reaches the
 * Annex 2 threshold and where it should go next, and reads a user's role to tell what that user
 * sees and answers for. The tier comes first: evaluateAnnex2 builds on classifyIhrTier, while the
 * escalation advice goes by status, risk and routing without it. No state is kept between calls,
 * and a missing alert or user gets an empty or negative answer instead of an error.
 */
import type { RoleHolder } from '@/access/roles'
import type { ScopedUser } from '@/access/scope'
import { codeText } from '@/core/text'
import type { AlertView } from '@/db/alertTypes'

/* What an alert means under the International Health Regulations, and who answers for it. */

type MaybeAlert = Partial<AlertView> | null | undefined
/**
 * The expressions are shared by all calls and must stay without the g flag, with which test()
 * would carry its position over from one text to the next.
 */
type Entry = readonly [name: string, matcher: RegExp]

/** Always to be notified. The first entry that matches gives the name. */
const IHR_TIER_1: readonly Entry[] = Object.freeze([
  ['Smallpox', /smallpox|variola/i],
  ['Poliomyelitis (wild)', /wild[\s_-]?polio|wpv|poliomyel/i],
  [
    'Novel influenza A subtype',
    /novel[\s_-]?influenza|new[\s_-]?flu[\s_-]?subtype|pandemic[\s_-]?flu|h[57]n\d/i,
  ],
  ['SARS', /\bsars\b|severe[\s_-]?acute[\s_-]?respiratory[\s_-]?syndrome/i],
])

/** To be put to the decision instrument. */
const IHR_TIER_2: readonly Entry[] = Object.freeze([
  ['Cholera', /cholera/i],
  ['Pneumonic plague', /pneumonic[\s_-]?plague|yersinia.*plague/i],
  ['Yellow fever', /yellow[\s_-]?fever|\byf\b/i],
  [
    'Viral haemorrhagic fever (Ebola / Marburg / Lassa / CCHF)',
    /\bvhf\b|haemorrhagic|hemorrhagic|ebola|marburg|lassa|crimean|cchf/i,
  ],
  ['West Nile fever', /west[\s_-]?nile/i],
  ['Meningococcal disease', /meningococc|meningitis/i],
  ['MERS-CoV', /mers/i],
  ['SARS-CoV-2 / COVID-19', /covid|sars[\s_-]?cov[\s_-]?2|novel[\s_-]?coronavirus/i],
  ['Mpox (clade I)', /mpox|monkeypox/i],
  ['Rift Valley fever', /rift[\s_-]?valley/i],
  ['Dengue (severe/outbreak cluster)', /\bdengue\b/i],
])

/**
 * Tier 1 has to stand first, as the first tier that fits a text is taken: details that name both
 * cholera and smallpox give Tier 1. The mark is looked for inside the stored tier, so
 * TIER_1_ALWAYS_NOTIFIABLE counts as TIER_1.
 */
const TIERS = [
  {
    tier: 1,
    mark: 'TIER_1',
    entries: IHR_TIER_1,
    unnamed: 'Tier 1',
    reason: 'IHR 2005 Annex 2 — always notifiable on a single confirmed or probable case.',
  },
  {
    tier: 2,
    mark: 'TIER_2',
    entries: IHR_TIER_2,
    unnamed: 'Tier 2 event',
    reason:
      'IHR 2005 Annex 2 — run the 4-criteria decision instrument. Notify WHO within 24h if ANY 2 of 4 are YES.',
  },
] as const

const RISK_WEIGHTS: Readonly<Record<string, number>> = { CRITICAL: 4, HIGH: 3, MEDIUM: 2, LOW: 1 }
/**
 * A graver risk weighs more. Levels are matched in capitals, and a missing or unknown one weighs
 * 0, below LOW.
 */
export const riskWeight = ({ risk_level }: { risk_level?: string | null }): number =>
  RISK_WEIGHTS[risk_level ?? ''] ?? 0

/**
 * Without a tier the name and reason are null too; with one, both are filled.
 */
export interface TierResult {
  tier: 1 | 2 | null
  name: string | null
  reason: string | null
}

/**
 * The order of the fields does not decide which disease is named: within one text the earliest
 * matching entry of the tier's list wins, wherever its word stands.
 */
function alertSearchText(alert: MaybeAlert): string {
  if (!alert) return ''
  const disease = alert.top_suspected_disease
  return [
    alert.alert_code,
    alert.alert_title,
    alert.alert_details,
    alert.syndrome,
    disease?.disease_code,
    disease?.disease_name,
    alert.ihr_tier,
  ]
    .filter(Boolean)
    .join(' ')
}

/** What the alert says of its first suspect alone; its title lists up to three, the most likely first. */
const firstSuspectText = (alert: MaybeAlert): string => {
  const { disease_code, disease_name } = alert?.top_suspected_disease ?? {}
  // The title steps in when the disease has neither code nor name: "Suspected Measles / Smallpox"
  // gives "Suspected Measles". A slash without spaces around it does not split. With no title
  // either, the text is empty and matches no entry.
  return disease_code || disease_name
    ? `${disease_code ?? ''} ${disease_name ?? ''}`
    : (alert?.alert_title?.split(' / ')[0] ?? '')
}

/**
 * The tier that the disease engine gave counts before anything that the text names, and the first suspect
 * before whatever else is listed.
 */
export function classifyIhrTier(alert: MaybeAlert): TierResult {
  // The first suspect must come before the full text, which contains it along with the rest.
  // Otherwise an Ebola alert that lists smallpox last would become Tier 1.
  const texts = [firstSuspectText(alert), alertSearchText(alert)]
  // Goes through the texts in order and gives the first name found, or undefined; the empty arrays
  // make texts without a match drop out.
  const nameIn = (entries: readonly Entry[], among = texts) =>
    among.flatMap((text) => entries.find(([, matcher]) => matcher.test(text))?.[0] ?? [])[0]
  // The stored tier is compared in capitals, so "tier_1" is passed over and the texts decide.
  // There each text is tried against both tiers before the next text gets its turn.
  const found =
    TIERS.find(({ mark }) => String(alert?.ihr_tier ?? '').includes(mark)) ??
    texts.flatMap((text) => TIERS.find(({ entries }) => nameIn(entries, [text])) ?? [])[0]
  if (!found) return { tier: null, name: null, reason: null }
  // The name is sought in the found tier's list alone. A stored TIER_2_ANNEX2 with "smallpox" in
  // the details therefore stays "Tier 2 event" and does not borrow a Tier 1 name.
  return { tier: found.tier, name: nameIn(found.entries) ?? found.unnamed, reason: found.reason }
}

export interface Annex2Assessment {
  yes: number
  total: 4
  details: { key: string; label: string; yes: boolean; basis: string }[]
  meetsThreshold: boolean
  summary: string
}

type Basis = [applies: unknown, text: string]
/**
 * The order of the bases is their precedence: the first that is truthy gives the wording, even
 * when several apply.
 */
const basisOf = (bases: Basis[], otherwise: string) => bases.find(([applies]) => applies)?.[1] ?? otherwise

/** The decision instrument, as far as an alert's own fields answer it. */
export function evaluateAnnex2(alert: MaybeAlert): Annex2Assessment {
  // The details are empty here although the total stays 4, so a reader can't count on finding four
  // criteria.
  if (!alert) return { yes: 0, total: 4, details: [], meetsThreshold: false, summary: 'No alert supplied.' }
  const { tier } = classifyIhrTier(alert)
  const isTier1 = tier === 1
  const isCritical = alert.risk_level === 'CRITICAL'
  // A Tier 2 disease at MEDIUM or LOW risk does not answer the trade question by itself.
  const isGraveTier2 = tier === 2 && (isCritical || alert.risk_level === 'HIGH')
  const isNational = alert.routed_to_level === 'NATIONAL'
  const byOfficer = alert.generated_from === 'OFFICER'
  // Put in capitals because the expression that tests it below is case-sensitive.
  const syndrome = (alert.syndrome ?? '').toUpperCase()

  const details = [
    {
      key: 'serious',
      label: 'Is the public health impact serious?',
      yes: isTier1 || isCritical || /VHF|CHOLERA|MENINGIT/.test(syndrome),
      basis: basisOf(
        [
          [isTier1, 'IHR Tier 1 always-notifiable disease.'],
          [isCritical, 'Alert risk level classified CRITICAL.'],
          [syndrome, `Syndrome classification "${codeText(syndrome)}" is severity-indicative.`],
        ],
        'No automatic basis — require officer judgment.',
      ),
    },
    {
      key: 'unusual',
      label: 'Is the event unusual or unexpected?',
      yes: byOfficer || isTier1 || /outbreak|cluster|unusual|novel/i.test(alert.alert_details ?? ''),
      basis: basisOf(
        [
          [byOfficer, 'Raised by an officer (non-rule event).'],
          [isTier1, 'Tier 1 events are always deemed unusual.'],
        ],
        'Keyword match in alert details (cluster/outbreak/novel).',
      ),
    },
    {
      key: 'international_spread',
      label: 'Is there significant risk of international spread?',
      yes: true,
      basis:
        'Alert raised at a Point of Entry — traveler by definition represents cross-border transmission risk.',
    },
    {
      key: 'trade_risk',
      label: 'Is there significant risk of international travel or trade restrictions?',
      yes: isTier1 || isGraveTier2 || isNational,
      basis: basisOf(
        [
          [isTier1, 'Tier 1 events systematically trigger travel/trade advisories.'],
          [isGraveTier2, 'Tier 2 event at HIGH/CRITICAL severity.'],
          [isNational, 'National-level routing indicates potential trade impact.'],
        ],
        'No strong automatic basis.',
      ),
    },
  ]
  const yes = details.filter((criterion) => criterion.yes).length
  // The spread criterion is a fixed yes, so one more is enough. An alert raised by an officer,
  // with nothing else to it, has 2 of 4 and reaches the threshold; a HIGH alert with the syndrome
  // ILI stays at 1.
  const meetsThreshold = yes >= 2
  const verdict = meetsThreshold
    ? 'WHO notification required within 24 hours via the National IHR Focal Point (IHR Art. 6).'
    : 'below notification threshold. Monitor and re-assess as new information arrives.'
  return { yes, total: 4, details, meetsThreshold, summary: `${yes} of 4 criteria YES — ${verdict}` }
}

const ESCALATION_SLA_HOURS = Object.freeze({ national_to_who_hrs: 24, acknowledge_critical_hrs: 4 })

/**
 * Target and hours are null together, when there is nothing to advise. CLOSE is a step to take,
 * not a level to go to.
 */
export interface EscalationAdvice {
  target: 'PHEOC' | 'NATIONAL' | 'WHO' | 'CLOSE' | null
  within_hrs: number | null
  note: string
}

export function escalationAdvice(alert: MaybeAlert): EscalationAdvice {
  if (!alert || alert.status === 'CLOSED')
    return { target: null, within_hrs: null, note: 'No escalation — alert is closed.' }
  const isAcknowledged = alert.status === 'ACKNOWLEDGED'
  const isCritical = alert.risk_level === 'CRITICAL'
  const { acknowledge_critical_hrs, national_to_who_hrs } = ESCALATION_SLA_HOURS
  switch (alert.routed_to_level) {
    case 'DISTRICT': {
      // Acknowledging ends the way up below CRITICAL only; an acknowledged CRITICAL alert falls
      // through to PHEOC with 2 hours.
      if (isAcknowledged && !isCritical)
        return { target: 'CLOSE', within_hrs: 24, note: 'Complete response actions and close.' }
      const within_hrs = isCritical ? 2 : acknowledge_critical_hrs
      const note = `Escalate to PHEOC within ${within_hrs}h if not acknowledged.`
      return { target: 'PHEOC', within_hrs, note }
    }
    case 'PHEOC':
      if (isCritical && !isAcknowledged)
        return {
          target: 'NATIONAL',
          within_hrs: 2,
          note: 'CRITICAL unacknowledged at PHEOC — escalate to National PHEOC immediately.',
        }
      // Reached by alerts that are acknowledged or not CRITICAL; the others have returned above.
      return {
        target: 'CLOSE',
        within_hrs: 24,
        note: 'Coordinate response; complete and close within 24h.',
      }
    // The answer is the same for whatever risk and for open and acknowledged alerts alike. Whether
    // the tier or the Annex 2 threshold is met is not worked out here; the note leaves it to the
    // reader.
    case 'NATIONAL':
      return {
        target: 'WHO',
        within_hrs: national_to_who_hrs,
        note: 'If Tier 1 or Annex 2 2-of-4 met, notify WHO via IHR Focal Point within 24h.',
      }
    // A missing level ends here too, as does one written in another way, since levels are compared
    // exactly.
    default:
      return { target: null, within_hrs: null, note: '—' }
  }
}

/**
 * The key names the field of the user that holds the code of the area; alertScopeOf reads it from
 * there.
 */
const AT_THE_POST = { kind: 'POE', label: 'POE', key: 'poe_code' } as const

/** In what area a role reads alerts. */
export const ALERT_SCOPE_BY_ROLE = Object.freeze({
  NATIONAL_ADMIN: { kind: 'COUNTRY', label: 'National', key: 'country_code' },
  PHEOC_OFFICER: { kind: 'PHEOC', label: 'PHEOC', key: 'pheoc_code' },
  DISTRICT_SUPERVISOR: { kind: 'DISTRICT', label: 'District', key: 'district_code' },
  POE_PRIMARY: AT_THE_POST,
  POE_SECONDARY: AT_THE_POST,
  POE_DATA_OFFICER: AT_THE_POST,
  POE_ADMIN: AT_THE_POST,
  SCREENER: AT_THE_POST,
} as const)

export function alertScopeOf(user: ScopedUser | null | undefined) {
  const role = user?.role_key ?? ''
  // The check for an own key is what makes the cast below hold: names that objects inherit, such
  // as "toString", are not taken for roles.
  if (!user || !Object.hasOwn(ALERT_SCOPE_BY_ROLE, role))
    return { kind: 'UNKNOWN', label: 'Limited scope', code: null, role } as const
  const { kind, label, key } = ALERT_SCOPE_BY_ROLE[role as keyof typeof ALERT_SCOPE_BY_ROLE]
  // A known role without a code for its area keeps its kind and gets a null code, so callers must
  // check the code as well as the kind.
  return { kind, label, code: user[key] || null, role }
}

/**
 * Who answers for an alert, for the note that the alert list shows to everybody else. The war room goes by
 * `canActOnRoutedAlert`, which lets neighbouring levels help out.
 */
const ALERT_ACTION_ROLES: Readonly<Record<string, readonly string[]>> = Object.freeze({
  DISTRICT: ['DISTRICT_SUPERVISOR', 'PHEOC_OFFICER', 'NATIONAL_ADMIN'],
  PHEOC: ['PHEOC_OFFICER', 'NATIONAL_ADMIN'],
  NATIONAL: ['NATIONAL_ADMIN'],
})

/**
 * A missing level, an unknown one or a user without a role gives false. Higher roles are listed at
 * the levels below them but not the other way round: PHEOC_OFFICER may act on a DISTRICT alert,
 * DISTRICT_SUPERVISOR not on a PHEOC one.
 */
export const roleMayActOnAlert = (user: RoleHolder | null | undefined, alert: MaybeAlert): boolean =>
  Boolean(alert && ALERT_ACTION_ROLES[alert.routed_to_level ?? '']?.includes(user?.role_key ?? ''))
