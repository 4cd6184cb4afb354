/*
 * Rebuilds in words how a disease earned its score: the gate, symptoms for and against, absent
 * hallmarks, exposures and outbreak context. Points are looked up again from the disease profile
 * and the shared formula, so the text agrees with the engine only while both read the same rules.
 * Each function returns lines, with empty strings as spacing between blocks. Codes become readable
 * labels only when a line is written; all matching is done on the raw ids.
 */
import { pointsFor } from '../../engine/lib'
import type { VisitedCountry } from '../../engine/engineTypes'
import { engineRules } from '../../knowledge/engineRules'
import { TEXTBOOK, TRAVEL_MEDICINE_NETWORK } from '../references'
import type { DiseaseProfile } from '../reportInputs'
import { codeLabel, codeLabels, endemicVisits } from './reportText'

/** Why a disease scored as it did, a term of the score at a time. */

type Ids = readonly string[]

const { formula } = engineRules

/**
 * Hard exclusions come from the absent list, whereas pass and soft fail are recognised from the
 * gate score. A hallmark that was not answered is in neither list, so it produces no exclusion
 * line. An undefined gate score gives neither a pass nor a soft-fail line.
 */
export function explainGate(
  { name, gates }: DiseaseProfile,
  present: Ids,
  absent: Ids,
  gateScore: number | undefined,
): string[] {
  const required = gates?.required_any ?? []
  const lines = (gates?.hard_fail_if_absent ?? [])
    .filter((id) => absent.includes(id))
    .map(
      (id) =>
        `HARD GATE EXCLUSION: The hallmark symptom "${codeLabel(id)}" was confirmed ABSENT by the officer. Per WHO AFRO IDSR 2021, ${name} cannot be clinically suspected without this symptom. The engine applied a hard exclusion penalty (−60 pts): the current clinical data effectively rule this disease out.`,
    )
  // The score must equal the formula's bonus exactly. The "+12" in the sentence, like the "−60"
  // and "−18" in the others, is literal text, so a change to the formula needs a matching change
  // of wording.
  if (gateScore === formula.gate_pass_bonus) {
    const met = required.filter((id) => present.includes(id))
    const mandatory = (gates?.required_all ?? []).filter((id) => present.includes(id))
    const parts = [
      ...(met.length > 0 ? [`Required symptoms met: ${codeLabels(met)}`] : []),
      ...(mandatory.length > 0 ? [`All mandatory symptoms confirmed: ${codeLabels(mandatory)}`] : []),
    ]
    // Covers a pass where no listed requirement is among the present symptoms, for instance when
    // the profile names none.
    const detail = parts.join('; ') || 'Minimum clinical criteria satisfied.'
    lines.push(
      `GATE PASSED (+12 pts): ${detail} The gate pass bonus reflects that the disease is at minimum clinically plausible based on the presenting symptom pattern.`,
    )
  }
  if (gateScore === formula.gate_soft_fail_penalty)
    lines.push(
      `GATE SOFT FAIL (−18 pts): The minimum required symptom set for ${name} was not fully present. The WHO case definition requires at least one of: ${codeLabels(required) || 'N/A'}. Scoring continues but with a substantial prior reduction, reflecting the lower baseline probability.`,
    )
  return lines
}

/**
 * Checked from the highest threshold down, so the first match wins: 25 is near-pathognomonic, 24
 * and 16 are highly characteristic, 15 and 10 moderately specific, and 9 is supportive.
 */
function specificity(weight: number, name: string): string {
  if (weight >= 25) return `Near-pathognomonic for ${name} (positive LR >10x). `
  if (weight >= 16) return 'Highly characteristic — strong positive likelihood ratio. '
  if (weight >= 10) return 'Moderately specific — notable but not exclusive to this disease. '
  return 'Supportive but non-specific finding. '
}

function positiveContributions(record: DiseaseProfile, matched: Ids): string[] {
  const weightOf = (id: string) => pointsFor(record.symptom_weights, id)
  // A weight of 0 is falsy and drops out. Because filter returns a new array, the sort leaves the
  // caller's list untouched. Weights 8, 25 and 12 are listed as 25, 12, 8.
  const weighted = matched.filter(weightOf).sort((a, b) => weightOf(b) - weightOf(a))
  if (weighted.length === 0)
    return ['No positive symptom weights matched for this disease with the current symptom profile.']
  return [
    'POSITIVE SYMPTOM CONTRIBUTIONS:',
    ...weighted.map((id) => {
      const hallmark = record.hallmarks?.includes(id)
      const weight = weightOf(id)
      const remark = hallmark
        ? "Hallmark symptoms are the engine's highest-confidence discriminators for this disease."
        : ''
      return `  • ${codeLabel(id).toUpperCase()} [${hallmark ? 'HALLMARK, ' : ''}+${weight} pts]: ${specificity(weight, record.name)}${remark}`
    }),
  ]
}

/**
 * Looks at all present symptoms, not just the matched ones, since a symptom that counts against
 * the disease need not be a match for it.
 */
function contradictions({ name, negative_weights }: DiseaseProfile, present: Ids): string[] {
  const weightOf = (id: string) => pointsFor(negative_weights, id)
  // Ascending order puts the heaviest penalty first, −20 before −6. The sign comes from the
  // weight, so the template adds none.
  const against = present.filter(weightOf).sort((a, b) => weightOf(a) - weightOf(b))
  if (against.length === 0) return []
  return [
    '',
    'CONTRADICTION PENALTIES (symptoms arguing AGAINST this diagnosis):',
    ...against.map(
      (id) =>
        `  • ${codeLabel(id).toUpperCase()} [${weightOf(id)} pts]: This symptom is epidemiologically atypical for ${name}. Its presence reduces the probability — the engine applies this contradiction weight from likelihood-ratio-calibrated evidence in ${TEXTBOOK}.`,
    ),
  ]
}

/**
 * A confirmed absence is listed for one of two reasons: the profile sets its own penalty for the
 * symptom, whatever its weight, or the symptom is a hallmark weighing at least 14. A hallmark of
 * weight 13 without its own penalty is left out.
 */
function absentHallmarks(record: DiseaseProfile, absent: Ids): string[] {
  const ownPenalty = (id: string) => pointsFor(record.absent_hallmark_penalties, id)
  const missing = absent.filter(
    (id) => ownPenalty(id) || (record.hallmarks?.includes(id) && pointsFor(record.symptom_weights, id) >= 14),
  )
  if (missing.length === 0) return []
  return [
    '',
    'ABSENT HALLMARK PENALTIES (expected key symptoms confirmed absent):',
    ...missing.map((id) => {
      const label = codeLabel(id)
      // Hallmarks that qualified by weight alone have no penalty of their own and show the
      // formula's default.
      const penalty = ownPenalty(id) || formula.absent_mandatory_hallmark_penalty
      return `  • ${label.toUpperCase()} ABSENT [${penalty} pts]: "${label}" is a mandatory hallmark of ${record.name} with estimated clinical sensitivity ≥80%. Its confirmed absence significantly reduces diagnostic probability. This penalty implements WHO AFRO IDSR 2021 negative predictive value principles.`
    }),
  ]
}

/**
 * The positive block returns at least one line, while the other two return nothing or begin with
 * an empty line. Keeping it first therefore avoids a blank line at the top.
 */
export const explainSymptoms = (
  record: DiseaseProfile,
  matched: Ids,
  present: Ids,
  absent: Ids,
): string[] => [
  ...positiveContributions(record, matched),
  ...contradictions(record, present),
  ...absentHallmarks(record, absent),
]

const DEAD_BODY =
  'Direct contact with deceased persons carries the highest VHF transmission risk per WHO burial guidelines. '
const OUTBREAK_AREA = 'Geographic epidemiological context is a primary IHR Annex 2 risk criterion. '
const FOOD_AND_WATER =
  'Waterborne and foodborne fecal-oral transmission is the primary route for enteric pathogens. '

/**
 * Each sentence ends with a space because the general sentence on calibration is glued straight
 * on. A code without an entry gets only that general sentence.
 */
const EXPOSURE_SENTENCES = new Map([
  ['contact_dead_body', DEAD_BODY],
  ['funeral_or_burial_exposure', DEAD_BODY],
  [
    'contact_body_fluids',
    'Body fluid exposure is the primary transmission route for haemorrhagic fever viruses. ',
  ],
  ['travel_from_outbreak_area', OUTBREAK_AREA],
  ['residence_in_outbreak_area', OUTBREAK_AREA],
  [
    'close_contact_case',
    'Documented contact with a probable or confirmed case is a WHO case definition criterion. ',
  ],
  [
    'healthcare_exposure',
    'Healthcare settings without full IPC precautions are amplification environments for VHF and respiratory pathogens. ',
  ],
  ['unsafe_water', FOOD_AND_WATER],
  ['contaminated_food_or_water', FOOD_AND_WATER],
])

/**
 * Shows either the exposures that scored or, failing that, what would have raised the score.
 */
function exposureSignals({ exposure_weights = {} }: DiseaseProfile, matched: Ids): string[] {
  const activated = matched.filter((code) => pointsFor(exposure_weights, code))
  if (activated.length > 0)
    return [
      'EXPOSURE SIGNALS ACTIVATED FOR THIS DISEASE:',
      ...activated.map(
        (code) =>
          `  • ${codeLabel(code).toUpperCase()} [+${pointsFor(exposure_weights, code)} pts]: ${EXPOSURE_SENTENCES.get(code) ?? ''}The exposure weight is calibrated from the traveller disease risk data of the ${TRAVEL_MEDICINE_NETWORK} and from WHO outbreak investigation reports.`,
      ),
    ]
  // Picks the three heaviest exposures: weights 5, 15, 10 and 8 leave 15, 10 and 8. Object.entries
  // makes a new array, so sorting does not touch the profile.
  const strongest = Object.entries(exposure_weights)
    .sort(([, a], [, b]) => b - a)
    .slice(0, 3)
    .map(([code, weight]) => `${codeLabel(code)} (+${weight})`)
  return [
    'No matching exposure signals were confirmed for this disease.',
    ...(strongest.length > 0
      ? [`Exposures that would significantly increase the score if answered YES: ${strongest.join(', ')}`]
      : []),
  ]
}

export function explainExposures(
  record: DiseaseProfile,
  matched: Ids,
  outbreakDiseases: Ids,
  visited: readonly VisitedCountry[],
): string[] {
  const lines = exposureSignals(record, matched)
  // This list holds disease ids, not country codes. A profile without its own bonus, or with 0,
  // shows the formula's default.
  if (outbreakDiseases.includes(record.id))
    lines.push(
      '',
      `GEOGRAPHIC ENDEMIC CONTEXT BONUS [+${record.outbreak_bonus || formula.outbreak_bonus_default} pts]:`,
      `  The traveller visited or transited through a country where ${record.name} is endemic or historically active: ${endemicVisits(record, visited).join(', ')}. Per the IHR 2005 Article 23(1)(a) risk assessment framework, travel to endemic zones constitutes a significant epidemiological prior that must be factored into clinical probability. The ROR URA Intelligence Layer matched visited countries against the WHO/CDC/ECDC 2024 geographic risk database.`,
    )
  return lines
}
