import { isFlagSet } from '@/core/text'
import type { CaseOutcome } from './caseFile'

/* The outcome of the case behind an alert: recorded once, it stands until somebody changes it who has seen it. */

/** As forms hold it: every text a text. */
export type OutcomeForm = Record<Exclude<keyof CaseOutcome, 'ihr_notified' | 'source'>, string> & {
  ihr_notified: boolean
}

const BLANK: OutcomeForm = {
  case_classification: '',
  lab_status: '',
  lab_disease_code: '',
  lab_test_method: '',
  clinical_outcome: '',
  ph_action: '',
  outbreak_status: '',
  ihr_notified: false,
  ihr_reference: '',
  case_classification_reason: '',
  notes: '',
}
const OUTCOME_FIELDS = Object.keys(BLANK) as (keyof OutcomeForm)[]

/** What somebody has recorded; a field that says nothing is left out. */
export function recordedFields(recorded: CaseOutcome | null | undefined): Partial<OutcomeForm> {
  const said = OUTCOME_FIELDS.flatMap((field) => {
    const value = recorded?.[field]
    const text = String(value ?? '').trim()
    return text ? [[field, field === 'ihr_notified' ? isFlagSet(value) : text]] : []
  })
  return Object.fromEntries(said)
}

/** Filled with what is recorded, and blank where nothing is. */
export const outcomeForm = (recorded: CaseOutcome | null | undefined): OutcomeForm => ({
  ...BLANK,
  ...recordedFields(recorded),
})

/** The fields in which a later outcome says something else than an earlier one. */
export function outcomeChanges(
  earlier: CaseOutcome | null | undefined,
  later: CaseOutcome | null | undefined,
): (keyof OutcomeForm)[] {
  const [before, after] = [outcomeForm(earlier), outcomeForm(later)]
  return OUTCOME_FIELDS.filter((field) => before[field] !== after[field])
}
