import type { OutcomeForm } from '@/records/alertOutcome'

/** How a case behind an alert can end: the words for a chip, and the whole meaning where it is chosen. */
interface OutcomeOption {
  value: string
  label: string
  text: string
}

export const OUTCOME_OPTIONS = {
  case_classification: [
    {
      value: 'SUSPECTED',
      label: 'Suspected case',
      text: 'Suspected — meets the WHO clinical case definition for the disease',
    },
    {
      value: 'PROBABLE',
      label: 'Probable case',
      text: 'Probable — clinical case + epidemiological link, lab not yet confirmed',
    },
    {
      value: 'CONFIRMED',
      label: 'Confirmed by laboratory',
      text: 'Confirmed — laboratory confirmation by an accredited reference lab',
    },
    {
      value: 'DISCARDED',
      label: 'Discarded — not a case',
      text: 'Discarded — does not meet the case definition (alternative diagnosis or lab-negative)',
    },
    {
      value: 'LOST_TO_FOLLOWUP',
      label: 'Lost to follow-up',
      text: 'Lost to follow-up — case could not be re-contacted within the response window',
    },
    {
      value: 'UNKNOWN',
      label: 'Classification unknown',
      text: 'Unknown — classification not yet determined',
    },
  ],
  lab_status: [
    { value: 'PENDING', label: 'Pending', text: 'Pending — specimen collected, result awaited' },
    { value: 'POSITIVE', label: 'Positive', text: 'Positive — pathogen detected by the reference assay' },
    { value: 'NEGATIVE', label: 'Negative', text: 'Negative — pathogen not detected by the reference assay' },
    {
      value: 'INCONCLUSIVE',
      label: 'Inconclusive',
      text: 'Inconclusive — result indeterminate, repeat testing required',
    },
    {
      value: 'INSUFFICIENT_SAMPLE',
      label: 'Insufficient sample',
      text: 'Insufficient sample — specimen could not be tested, recollect',
    },
    { value: 'NOT_TESTED', label: 'Not tested', text: 'Not tested — specimen not submitted for testing' },
  ],
  clinical_outcome: [
    { value: 'RECOVERED', label: 'Recovered', text: 'Recovered — full clinical recovery, discharged' },
    {
      value: 'CONVALESCING',
      label: 'Convalescing',
      text: 'Convalescing — recovering, still under medical follow-up',
    },
    { value: 'DECEASED', label: 'Deceased', text: 'Deceased — death attributable to the index condition' },
    {
      value: 'LOST_TO_FOLLOWUP',
      label: 'Lost to follow-up',
      text: 'Lost to follow-up — patient no longer reachable',
    },
    {
      value: 'TRANSFERRED',
      label: 'Transferred',
      text: 'Transferred — care continues at another facility / abroad',
    },
    { value: 'UNKNOWN', label: 'Outcome unknown', text: 'Unknown — outcome not yet determined' },
  ],
  ph_action: [
    {
      value: 'STANDARD_SURVEILLANCE',
      label: 'Standard surveillance',
      text: 'Standard surveillance — routine reporting only',
    },
    {
      value: 'ENHANCED_SURVEILLANCE',
      label: 'Enhanced surveillance',
      text: 'Enhanced surveillance — heightened case finding around the index event',
    },
    {
      value: 'OUTBREAK_INVESTIGATION',
      label: 'Outbreak investigation',
      text: 'Outbreak investigation — field investigation team activated',
    },
    {
      value: 'OUTBREAK_RESPONSE',
      label: 'Outbreak response',
      text: 'Outbreak response — full multisectoral response (IPC, risk communication, vaccination if applicable)',
    },
    {
      value: 'IHR_NOTIFIED',
      label: 'IHR notified',
      text: 'IHR notified — WHO informed via the National IHR Focal Point under Article 6/9',
    },
  ],
  outbreak_status: [
    { value: 'NONE', label: 'None', text: 'None — single isolated case, no spread evidence' },
    { value: 'SPORADIC', label: 'Sporadic', text: 'Sporadic — isolated cases without epidemiological link' },
    {
      value: 'CLUSTER',
      label: 'Cluster',
      text: 'Cluster — two or more linked cases in a defined place / time',
    },
    {
      value: 'OUTBREAK',
      label: 'Outbreak',
      text: 'Outbreak — incidence above the expected baseline for the disease and population',
    },
    {
      value: 'EPIDEMIC',
      label: 'Epidemic',
      text: 'Epidemic — rapid spread across a region beyond the index focus',
    },
    {
      value: 'PANDEMIC',
      label: 'Pandemic',
      text: 'Pandemic — spread across multiple WHO regions / global event',
    },
  ],
} as const satisfies Record<string, readonly OutcomeOption[]>

export type OutcomeField = keyof typeof OUTCOME_OPTIONS

export const FIELD_LABELS: Readonly<Record<keyof OutcomeForm, string>> = {
  case_classification: 'Case classification',
  case_classification_reason: 'Reason',
  lab_status: 'Lab status',
  lab_disease_code: 'Confirmed disease code',
  lab_test_method: 'Lab method',
  clinical_outcome: 'Clinical outcome',
  ph_action: 'PH action',
  outbreak_status: 'Outbreak status',
  ihr_notified: 'IHR notified',
  ihr_reference: 'IHR reference',
  notes: 'Notes',
}

/** A value in short words; one that is none of the options stays as it is. */
export const outcomeLabel = (field: OutcomeField, value: string | null | undefined): string =>
  (OUTCOME_OPTIONS[field] as readonly OutcomeOption[]).find((option) => option.value === value)?.label ??
  value ??
  ''
