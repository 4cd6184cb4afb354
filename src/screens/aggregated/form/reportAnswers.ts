import type { SessionRecord } from '@/access/session'
import type {
  AggregatedSubmission,
  AggregatedTemplate,
  TemplateColumn,
  TemplateValue,
} from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import type { Messages } from '@/frames/form/createForm'
import { t, tWith } from '@/i18n/displayLanguage'
import { enabledColumns, isNumeric, isRequired } from '@/records/reportTemplates'
import { readTypedNumber } from '../typedNumber'

/** Numbers are kept as typed, so that an emptied field stays empty. */
export type Answer = string | boolean

export interface ReportValues {
  template_id: number
  period_start: string
  period_end: string
  notes: string
  answers: Record<string, Answer>
}

/** Field of a column's answer in the form: a column may be called "notes". */
export const answerField = (key: string): string => `answers.${key}`

export function defaultAnswer(column: TemplateColumn): Answer {
  if (column.data_type === 'BOOLEAN') return false
  return isNumeric(column) ? '0' : ''
}

export const typedNumber = (column: TemplateColumn, answer: Answer | undefined): number | null =>
  readTypedNumber(String(answer ?? ''), column.data_type === 'INTEGER')

function numberFault(column: TemplateColumn, value: number): string | undefined {
  if (Number.isNaN(value))
    return column.data_type === 'INTEGER' ? t('Whole numbers only') : t('Numbers only, up to two decimals')
  if (column.data_type === 'PERCENT' && (value < 0 || value > 100)) return t('Must be 0-100')
  if (value < 0) return t('Cannot be negative')
  const { min_value: min, max_value: max } = column
  if (max != null && value > max) return tWith('Maximum {limit}', { limit: max })
  if (min != null && value < min) return tWith('Minimum {limit}', { limit: min })
  return undefined
}

export function answerFault(column: TemplateColumn, answer: Answer | undefined): string | undefined {
  const mustBeAnswered = isRequired(column)
  if (!isNumeric(column)) return mustBeAnswered && !String(answer ?? '').trim() ? t('Required') : undefined
  const value = typedNumber(column, answer)
  if (value === null) return mustBeAnswered ? t('Required') : undefined
  const isMissing = mustBeAnswered && column.column_key === 'total_screened' && value === 0
  return numberFault(column, value) ?? (isMissing ? t('Required') : undefined)
}

/** Everything that is wrong with a report, by field. */
export function reportFaults(
  { period_start: from, period_end: to, answers }: ReportValues,
  columns: readonly TemplateColumn[],
): Messages {
  const faults: Messages = {}
  if (!from) faults.period_start = t('Required')
  if (!to) faults.period_end = t('Required')
  else if (from > to) faults.period_end = t('Must be on or after the start date')
  for (const column of columns)
    faults[answerField(column.column_key)] = answerFault(column, answers[column.column_key])
  return faults
}

const answeredNumber = (
  columns: readonly TemplateColumn[],
  answers: ReportValues['answers'],
  key: string,
): number => {
  const column = columns.find(({ column_key }) => column_key === key)
  return (column && typedNumber(column, answers[key])) || 0
}

/** Whether the parts add up to everybody screened, for the parts that the template asks for. */
export function sumsOf(columns: readonly TemplateColumn[], answers: ReportValues['answers']) {
  const has = (key: string) => columns.some(({ column_key }) => column_key === key)
  const number = (key: string) => answeredNumber(columns, answers, key)
  const total = number('total_screened')
  const parts = [
    { name: 'Gender', keys: ['total_male', 'total_female'] },
    { name: 'Symptom', keys: ['total_symptomatic', 'total_asymptomatic'] },
  ]
  return parts
    .filter(({ keys }) => keys.some(has))
    .map(({ name, keys }) => {
      const sum = keys.reduce((all, key) => all + number(key), 0)
      return { name, sum, total, fits: sum === total }
    })
}

/** An empty answer is left out; a 0 and a "no" are answers. */
function templateValues(
  { id: template_id }: AggregatedTemplate,
  columns: readonly TemplateColumn[],
  answers: ReportValues['answers'],
): TemplateValue[] {
  return columns.flatMap<TemplateValue>((column) => {
    const { column_key, data_type, id: template_column_id } = column
    const answer = answers[column_key]
    const text = typeof answer === 'string' ? answer.trim() : answer
    if (text === undefined || text === '') return []
    const value = { template_id, template_column_id, column_key, data_type }
    const none = { value_numeric: null, value_text: null, value_boolean: null }
    if (data_type === 'BOOLEAN') return [{ ...value, ...none, value_boolean: text === true }]
    return isNumeric(column)
      ? [{ ...value, ...none, value_numeric: typedNumber(column, text) }]
      : [{ ...value, ...none, value_text: String(text) }]
  })
}

export function buildSubmission(
  user: Partial<SessionRecord> & { id: number },
  template: AggregatedTemplate,
  { period_start, period_end, notes, answers }: ReportValues,
): AggregatedSubmission {
  const columns = enabledColumns(template.columns)
  const total = (key: string) => answeredNumber(columns, answers, key)
  return makeRecordEnvelope(user, {
    submitted_by_user_id: user.id,
    period_start: `${period_start} 00:00:00`,
    period_end: `${period_end} 23:59:59`,
    total_screened: total('total_screened'),
    total_male: total('total_male'),
    total_female: total('total_female'),
    total_other: 0,
    total_unknown_gender: 0,
    total_symptomatic: total('total_symptomatic'),
    total_asymptomatic: total('total_asymptomatic'),
    notes: notes.trim() || null,
    template_id: template.id,
    template_code: template.template_code,
    template_version: template.version,
    template_values: templateValues(template, columns, answers),
    is_local_draft: false,
  })
}
