import type { CaseFile, CaseFileDisease, CaseOutcome } from '@/records/caseFile'

/** What happened with the case, in the officer's own terms. */
export type CloseIntent =
  | 'RESOLVED_RECOVERED'
  | 'FALSE_POSITIVE'
  | 'LOST_TO_FOLLOWUP'
  | 'DECEASED'
  | 'TRANSFERRED'
  | 'DUPLICATE'
  | 'CUSTOM'

/** Every text a text, so that fields can hold it. */
export type ProposedOutcome = Record<Exclude<keyof CaseOutcome, 'ihr_notified'>, string> & {
  ihr_notified: boolean
}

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

/** The outcome that the case file speaks for, given what happened. */
export function proposeOutcome(
  intent: CloseIntent | null,
  caseFile: CaseFile | null | undefined,
): ProposedOutcome {
  const base = baseOutcome(caseFile)
  const isConfirmed = base.lab_status === 'POSITIVE'
  const classification = isConfirmed ? 'CONFIRMED' : topDisease(caseFile) ? 'PROBABLE' : 'SUSPECTED'
  const changes: Record<CloseIntent, Partial<ProposedOutcome>> = {
    RESOLVED_RECOVERED: {
      case_classification: classification,
      clinical_outcome: 'RECOVERED',
      case_classification_reason: isConfirmed
        ? 'Lab-confirmed; case responded to treatment and recovered.'
        : 'Clinically managed; resolved without lab confirmation.',
    },
    FALSE_POSITIVE: {
      case_classification: 'DISCARDED',
      clinical_outcome: 'RECOVERED',
      ph_action: 'STANDARD_SURVEILLANCE',
      case_classification_reason: 'Officer review concluded the alert was not a true case.',
    },
    LOST_TO_FOLLOWUP: {
      case_classification: 'LOST_TO_FOLLOWUP',
      clinical_outcome: 'LOST_TO_FOLLOWUP',
      case_classification_reason: 'Traveller could not be re-contacted within follow-up window.',
    },
    DECEASED: {
      case_classification: classification,
      clinical_outcome: 'DECEASED',
      ph_action: 'OUTBREAK_INVESTIGATION',
      case_classification_reason: 'Traveller died during the response window.',
    },
    TRANSFERRED: {
      case_classification: isConfirmed ? 'CONFIRMED' : 'SUSPECTED',
      clinical_outcome: 'TRANSFERRED',
      case_classification_reason: 'Case transferred out of country for continued care.',
    },
    DUPLICATE: {
      case_classification: 'UNKNOWN',
      case_classification_reason: 'Duplicate of another alert; outcome tracked on the canonical record.',
    },
    CUSTOM: {},
  }
  return { ...base, ...(intent && changes[intent]) }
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

export const proposeClose = (intent: CloseIntent | null): ProposedClose => ({
  close_category: intent ? CATEGORIES[intent] : 'OTHER',
  close_note: '',
  merged_into_alert_id: '',
})
