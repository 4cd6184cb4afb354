import { newUuid } from '@/core/ids'
import { localDay } from '@/core/recordTime'
import type { CaseSymptom } from '@/db/recordTypes'
import { feverMarks } from '@/records/engineInputs'
import { SYMPTOM_CODES } from '@/records/symptomGroups'
import { isPlausible, toCelsius } from '@/records/temperature'
import { latestNow } from '@/sync/serverTime'
import type { CaseFormState, SymptomRow } from '../caseFormState'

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
}

/** It has no card: only the thermometer and a stored case bring it. */
export const highFeverRow = (state: CaseFormState): SymptomRow =>
  (state.symptoms.high_fever ??= newRow(state, 'high_fever'))

/** No reading, or one that can be true: 385 is a slip, and no fever. */
export function isTemperatureSound({ vitals }: Pick<CaseFormState, 'vitals'>): boolean {
  const { temperature_value, temperature_unit } = vitals
  const celsius = toCelsius(temperature_value, temperature_unit)
  if (celsius === null) return temperature_value === null || temperature_value === ''
  return isPlausible(celsius)
}

/** The fever marks that the reading stands for; a slip stands for none. */
export const feverMarksOf = ({ vitals }: Pick<CaseFormState, 'vitals'>) =>
  feverMarks(
    isTemperatureSound({ vitals }) ? toCelsius(vitals.temperature_value, vitals.temperature_unit) : null,
  )

/** The fever marks are never tapped: the thermometer decides them. */
function followTemperature(state: CaseFormState): void {
  const { fever } = state.symptoms
  if (!fever) return
  const marks = feverMarksOf(state)
  fever.is_present = marks.fever
  highFeverRow(state).is_present = marks.high_fever
}

/** The first screening's reading. A fever that the traveller told of is not gone because the desk found none. */
export function adoptReading(state: CaseFormState): void {
  const { fever } = state.symptoms
  const wasTold = fever?.is_present === 1
  followTemperature(state)
  if (wasTold && state.symptoms.high_fever?.is_present !== 1) fever.is_present = 1
}

export function enterTemperature(state: CaseFormState, value: number | string | null): void {
  state.vitals.temperature_value = value === '' ? null : value
  followTemperature(state)
}

/** Nothing has begun that is still to come. */
export const isOnsetSound = ({ onset_date }: SymptomRow): boolean =>
  !onset_date || onset_date <= localDay(latestNow())

const LONGEST_TEXT = 500

/** The rows to store: a sign that nobody has assessed has none. */
export function buildSymptomRecords(state: CaseFormState): CaseSymptom[] {
  const secondary_screening_id = state.caseUuid ?? ''
  const assessed = Object.values(state.symptoms).filter(({ is_present }) => is_present !== null)
  const { client_uuid, text } = state.otherSymptom
  const other: CaseSymptom = {
    client_uuid,
    secondary_screening_id,
    symptom_code: 'other',
    is_present: 1,
    onset_date: null,
    details: text.slice(0, LONGEST_TEXT),
    sync_status: 'UNSYNCED',
  }
  return [
    ...assessed.map((row) => {
      const onset_date = isOnsetSound(row) ? row.onset_date : null
      return { ...row, onset_date, secondary_screening_id } as CaseSymptom
    }),
    ...(text.trim() ? [other] : []),
  ]
}

/** The signs of the first screening, by the form's own codes. Signs that the form lacks are passed over. */
const QUICK_SYMPTOM_MAP: Readonly<Record<string, readonly string[]>> = {
  fever: ['fever'],
  respiratory: ['cough', 'difficulty_breathing', 'sore_throat', 'runny_nose'],
  gastrointestinal: ['vomiting', 'diarrhea', 'abdominal_pain', 'nausea'],
  skin_rash: ['rash_maculopapular'],
  bleeding: ['bleeding', 'bloody_diarrhea', 'blood_in_vomit'],
  weakness_malaise: ['weakness', 'malaise', 'fatigue'],
  neurological: ['headache', 'altered_consciousness', 'neck_stiffness', 'seizures'],
  general_weakness: ['fatigue', 'malaise', 'muscle_pain'],
  pain: ['abdominal_pain', 'muscle_pain', 'joint_pain', 'headache'],
  other: [],
  cough: ['cough'],
  vomiting: ['vomiting'],
  diarrhea: ['diarrhea'],
  rash: ['rash_maculopapular'],
  jaundice: ['jaundice'],
  difficulty_breathing: ['difficulty_breathing'],
  altered_consciousness: ['altered_consciousness'],
  severe_headache: ['headache'],
  'cardinal:temperature': ['fever'],
  'cardinal:vomiting': ['vomiting'],
  'cardinal:diarrhea': ['diarrhea'],
  'cardinal:bleeding_bruising': ['bleeding'],
  'cardinal:confusion_recent_onset': ['altered_consciousness'],
  'cardinal:skin_rash': ['rash_maculopapular'],
  'cardinal:cough': ['cough'],
}

export const signsOfQuickCodes = (quickCodes: readonly string[]): string[] =>
  quickCodes.flatMap((code) => (Object.hasOwn(QUICK_SYMPTOM_MAP, code) ? QUICK_SYMPTOM_MAP[code]! : [code]))

/** Marks what the first officer saw, wherever nobody has said otherwise. */
export function preseedSigns(state: CaseFormState, signs: readonly string[]): void {
  for (const sign of signs) {
    const row = Object.hasOwn(state.symptoms, sign) ? state.symptoms[sign] : undefined
    if (row && row.is_present === null) row.is_present = 1
  }
}
