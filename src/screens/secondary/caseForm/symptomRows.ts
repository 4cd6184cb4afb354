import { newUuid } from '@/core/ids'
import { feverMarks } from '@/records/engineInputs'
import { SYMPTOM_CODES } from '@/records/symptomGroups'
import { toCelsius } from '@/records/temperature'
import type { CaseFormState, SymptomRow } from './caseFormState'

const newRow = (state: CaseFormState, symptom_code: string): SymptomRow => ({
  client_uuid: newUuid(),
  secondary_screening_id: state.caseUuid,
  symptom_code,
  is_present: null,
  onset_date: null,
  details: null,
  sync_status: 'UNSYNCED',
})

/** Every sign of the form has one row, whichever groups show it. */
export function ensureSymptomRows(state: CaseFormState): void {
  for (const code of SYMPTOM_CODES) state.symptoms[code] ??= newRow(state, code)
}

export function tapSymptom(state: CaseFormState, code: string): void {
  const row = state.symptoms[code]
  if (!row) return
  row.is_present = row.is_present === null ? 1 : row.is_present === 1 ? 0 : null
  state.currentResult = null
  state.algorithmResult = null
}

/** The fever marks are never tapped: the thermometer decides them. */
export function followTemperature(state: CaseFormState): void {
  const { fever } = state.symptoms
  if (!fever) return
  const { temperature_value, temperature_unit } = state.vitals
  const marks = feverMarks(toCelsius(temperature_value, temperature_unit))
  fever.is_present = marks.fever
  state.symptoms.high_fever ??= newRow(state, 'high_fever')
  state.symptoms.high_fever.is_present = marks.high_fever
}

export function enterTemperature(state: CaseFormState, value: number | string | null): void {
  state.vitals.temperature_value = value === '' ? null : value
  followTemperature(state)
}
