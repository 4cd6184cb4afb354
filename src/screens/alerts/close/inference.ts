import { recordedFields, type OutcomeForm } from '@/records/alertOutcome'
import type { CaseFile, CaseFileDisease } from '@/records/caseFile'

/** What happened with the case, in the officer's own terms. */
export type CloseIntent =
  | 'RESOLVED_RECOVERED'
  | 'FALSE_POSITIVE'
  | 'LOST_TO_FOLLOWUP'
  | 'DECEASED'
  | 'TRANSFERRED'
  | 'DUPLICATE'
  | 'CUSTOM'

export type ProposedOutcome = OutcomeForm & { source: 'WIZARD' }

export interface ProposedClose {
  close_category: string
  close_note: string
  /** The alert that a duplicate belongs to. */
  merged_into_alert_id: string
}

/** The most likely disease; of equals the one listed first. */
export function topDisease(caseFile: CaseFile | null | undefined): CaseFileDisease | undefined {
  const confidence = (disease: CaseFileDisease) => Number(disease.confidence) || 0
  return caseFile?.suspected_diseases?.reduce<CaseFileDisease | undefined>(
    (top, disease) => (top && confidence(disease) <= confidence(top) ? top : disease),
    undefined,
  )
}

/** One positive sample decides, whatever the others say. */
function labResult(caseFile: CaseFile | null | undefined): 'POSITIVE' | 'NEGATIVE' | null {
  const results = (caseFile?.samples ?? []).map(({ result, sample_status }) =>
    String(result || sample_status || '').toUpperCase(),
  )
  if (results.some((result) => result.includes('POS'))) return 'POSITIVE'
  return results.some((result) => result.includes('NEG')) ? 'NEGATIVE' : null
}

function baseOutcome(caseFile: CaseFile | null | undefined): ProposedOutcome {
  const { risk_level, ihr_tier } = caseFile?.alert ?? {}
  const isTier1 = /TIER_1/i.test(ihr_tier ?? '')
  const isHighRisk = risk_level === 'CRITICAL' || risk_level === 'HIGH'
  return {
    case_classification: 'SUSPECTED',
    case_classification_reason: '',
    lab_status: labResult(caseFile) ?? (caseFile?.samples?.length ? 'PENDING' : 'NOT_TESTED'),
    lab_disease_code: topDisease(caseFile)?.disease_code ?? '',
    lab_test_method: '',
    clinical_outcome: '',
    ph_action: isTier1 ? 'IHR_NOTIFIED' : isHighRisk ? 'ENHANCED_SURVEILLANCE' : 'STANDARD_SURVEILLANCE',
    outbreak_status: 'NONE',
    ihr_notified: isTier1,
    ihr_reference: '',
    notes: '',
    source: 'WIZARD',
  }
}

/** What the officer says with an intent. It holds whatever was recorded before. */
const STATED: Readonly<Record<CloseIntent, Partial<ProposedOutcome>>> = {
  RESOLVED_RECOVERED: { clinical_outcome: 'RECOVERED' },
  FALSE_POSITIVE: { case_classification: 'DISCARDED' },
  LOST_TO_FOLLOWUP: { clinical_outcome: 'LOST_TO_FOLLOWUP' },
  DECEASED: { clinical_outcome: 'DECEASED' },
  TRANSFERRED: { clinical_outcome: 'TRANSFERRED' },
  DUPLICATE: {},
  CUSTOM: {},
}

/** What else follows from an intent. */
function inferredFrom(
  intent: CloseIntent,
  caseFile: CaseFile | null | undefined,
  isConfirmed: boolean,
): Partial<ProposedOutcome> {
  const classification = isConfirmed ? 'CONFIRMED' : topDisease(caseFile) ? 'PROBABLE' : 'SUSPECTED'
  switch (intent) {
    case 'RESOLVED_RECOVERED':
      return {
        case_classification: classification,
        case_classification_reason: isConfirmed
          ? 'Lab-confirmed; case responded to treatment and recovered.'
          : 'Clinically managed; resolved without lab confirmation.',
      }
    case 'FALSE_POSITIVE':
      return {
        clinical_outcome: 'RECOVERED',
        ph_action: 'STANDARD_SURVEILLANCE',
        case_classification_reason: 'Officer review concluded the alert was not a true case.',
      }
    case 'LOST_TO_FOLLOWUP':
      return {
        case_classification: 'LOST_TO_FOLLOWUP',
        case_classification_reason: 'Traveller could not be re-contacted within follow-up window.',
      }
    case 'DECEASED':
      return {
        case_classification: classification,
        ph_action: 'OUTBREAK_INVESTIGATION',
        case_classification_reason: 'Traveller died during the response window.',
      }
    case 'TRANSFERRED':
      return {
        case_classification: isConfirmed ? 'CONFIRMED' : 'SUSPECTED',
        case_classification_reason: 'Case transferred out of country for continued care.',
      }
    case 'DUPLICATE':
      return {
        case_classification: 'UNKNOWN',
        case_classification_reason: 'Duplicate of another alert; outcome tracked on the canonical record.',
      }
    case 'CUSTOM':
      return {}
  }
}

const CATEGORIES: Readonly<Record<CloseIntent, string>> = {
  RESOLVED_RECOVERED: 'RESOLVED',
  FALSE_POSITIVE: 'FALSE_POSITIVE',
  LOST_TO_FOLLOWUP: 'LOST_TO_FOLLOWUP',
  DECEASED: 'DECEASED',
  TRANSFERRED: 'TRANSFERRED_OUT_OF_COUNTRY',
  DUPLICATE: 'DUPLICATE',
  CUSTOM: 'OTHER',
}

const INTENTS = Object.keys(CATEGORIES) as CloseIntent[]

/** What follows from an intent where nobody has entered anything but perhaps a laboratory's result. */
function inferOutcome(
  intent: CloseIntent,
  caseFile: CaseFile | null | undefined,
  lab: string | undefined,
): ProposedOutcome {
  const base = baseOutcome(caseFile)
  const isConfirmed = (lab ?? base.lab_status) === 'POSITIVE'
  return { ...base, ...inferredFrom(intent, caseFile, isConfirmed), ...STATED[intent] }
}

/** The wizard's own sentences. */
const REASONS = new Set(
  INTENTS.flatMap((intent) =>
    [true, false].map((isConfirmed) => inferredFrom(intent, null, isConfirmed).case_classification_reason),
  ),
)

/**
 * What officers have recorded. What the wizard had inferred for the last closing is nobody's word: it gives way to
 * what follows from the next.
 */
function enteredFields(caseFile: CaseFile | null | undefined): Partial<OutcomeForm> {
  const recorded = recordedFields(caseFile?.case_outcome)
  const last = INTENTS.find((intent) => CATEGORIES[intent] === caseFile?.alert?.close_category)
  const inferred: Partial<OutcomeForm> = last ? inferOutcome(last, caseFile, recorded.lab_status) : {}
  return Object.fromEntries(
    Object.entries(recorded).filter(
      ([field, value]) => value !== inferred[field as keyof OutcomeForm] && !REASONS.has(value as string),
    ),
  )
}

/** Starts from what is recorded; only what nobody has entered is inferred from the case file and the intent. */
export function proposeOutcome(
  intent: CloseIntent | null,
  caseFile: CaseFile | null | undefined,
): ProposedOutcome {
  if (!intent) return { ...baseOutcome(caseFile), ...recordedFields(caseFile?.case_outcome) }
  const entered = enteredFields(caseFile)
  const inferred = inferOutcome(intent, caseFile, entered.lab_status)
  const proposed = { ...inferred, ...entered, ...STATED[intent] }
  // A reason speaks for the classification that it was entered with.
  const isReclassified =
    proposed.case_classification !== (entered.case_classification ?? proposed.case_classification)
  return isReclassified
    ? { ...proposed, case_classification_reason: inferred.case_classification_reason }
    : proposed
}

export const proposeClose = (intent: CloseIntent | null): ProposedClose => ({
  close_category: intent ? CATEGORIES[intent] : 'OTHER',
  close_note: '',
  merged_into_alert_id: '',
})
