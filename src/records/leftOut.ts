import { codeText } from '@/core/text'
import { changedFields, foundIn, isSame } from '@/db/merge'
import type { SecondaryCase } from '@/db/recordTypes'
import { hasUnsentWork } from '@/db/serverCopy'
import type { ServerCaseCopy } from './caseCopy'
import { CASE_FIELDS, CASE_LISTS } from './caseFields'
import { stateOf, toldState, UNTOUCHED, type CaseLists, type CaseState } from './caseState'
import { FEVER_C, toCelsius } from './temperature'

/* What officers of this phone had entered in a case that somebody else has finished. It stays there to be read. */

type Row = Record<string, unknown>

/** What no officer has typed, or nobody can read. */
const isUnread = (field: string): boolean =>
  ['case_status', 'temperature_unit', 'dispositioned_at', 'closed_at', 'suspected_diseases'].includes(
    field,
  ) || ['id', 'flag'].includes(CASE_FIELDS[field as keyof typeof CASE_FIELDS])

/** "bleeding", "CONTACT DEAD BODY: NO": nothing of what was not done. */
function rowText(row: Row): string {
  const code = row.symptom_code ?? row.exposure_code ?? row.action_code ?? row.country_code
  const answer = row.response ?? (row.is_present === 0 ? 'NO' : null)
  return row.is_done === 0 ? '' : [codeText(code), answer, row.details].filter(Boolean).join(': ')
}

const rowsIn = (state: CaseState, name: string) => (state[name as keyof CaseState] ?? []) as Row[]

/** "ISOLATED ADMITTED" for a code; what an officer typed stays as it is. */
const valueText = (value: unknown): string =>
  /^[A-Z_]+$/.test(String(value)) ? codeText(value) : String(value ?? '')

function textOf(name: string, was: CaseState, own: CaseState, there: CaseState): string {
  const field = name as keyof CaseState
  if (!(name in CASE_LISTS)) return isSame(own[field], there[field]) ? '' : valueText(own[field])
  const known = [...rowsIn(was, name), ...rowsIn(there, name)]
  const rows = rowsIn(own, name).filter((row) => !known.some((other) => isSame(row, other)))
  return rows.map(rowText).filter(Boolean).join(', ')
}

/** A form as it was left, said as a case says it. */
function stateInForm(form: object | null): CaseState {
  const { profile, vitals, disposition, symptoms, exposures, travelCountries, actions } = (form ?? {}) as Row
  const fields = Object.assign({}, profile, vitals, disposition) as Partial<SecondaryCase>
  return stateOf(fields, {
    symptoms: Object.values(symptoms ?? {}),
    exposures: Object.values(exposures ?? {}),
    travel_countries: travelCountries as Row[],
    actions: actions as Row[],
  })
}

/** Where the traveller has been counts too: the analysis weighs what goes round there. */
const findingsIn = (state: CaseState): unknown[] => [
  ...foundIn(state),
  ...rowsIn(state, 'travel_countries').flatMap(({ country_code }) => country_code || []),
]

const isFeverish = ({ temperature_value, temperature_unit }: CaseState): boolean =>
  (toCelsius(temperature_value, temperature_unit) ?? 0) >= FEVER_C

/** What an ending lacks, and whether somebody had found any of it. `rows` are the case's lists as they are stored. */
export function allLeftOut(stored: SecondaryCase, rows: CaseLists, answer: ServerCaseCopy) {
  const there = toldState(answer)
  const saved = stateOf(stored, rows)
  const base = (stored.base as CaseState | null) ?? (hasUnsentWork(stored) ? UNTOUCHED : saved)
  const drafts = Object.entries(stored.form_draft ?? {}) as [string, { from?: object | null; to?: object }][]
  const entered: [by: string, was: CaseState, own: CaseState][] = [['saved', base, saved]]
  for (const [officer, { from, to }] of drafts)
    if (to) entered.push([officer, stateInForm(from ?? null), stateInForm(to)])
  const left_out: NonNullable<SecondaryCase['left_out']> = {}
  for (const [by, was, own] of entered)
    for (const field of changedFields(was, own)) {
      const text = isUnread(field) ? '' : textOf(field, was, own, there)
      if (text && text !== 'UNKNOWN') left_out[field] = { ...left_out[field], [by]: text }
    }
  const hasFindings = entered.some(([, was, own]) => {
    const known = [was, there].flatMap(findingsIn)
    // Every form proposes the first screening's reading: only another one was measured.
    const isMeasured = ![was.temperature_value, answer.primary_temp_value].includes(own.temperature_value)
    const isFeverNew = isMeasured && isFeverish(own) && !isFeverish(there)
    return isFeverNew || findingsIn(own).some((finding) => !known.includes(finding))
  })
  return { left_out, hasFindings }
}

/** What these officers have typed and not saved, and an ending lacks. */
export const typedLeftOut = (
  drafts: SecondaryCase['form_draft'],
  officers: readonly number[],
  ending: object,
) =>
  allLeftOut(
    { form_draft: Object.fromEntries(officers.map((id) => [id, drafts![id]!])) } as SecondaryCase,
    UNTOUCHED as CaseLists,
    ending as ServerCaseCopy,
  ).left_out
