import { describe, expect, it } from 'vitest'
import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { daysCovered } from '../submissionPeriod'
import { answerFault, buildSubmission, reportFaults, type Answer } from './reportAnswers'

const column = (column_key: string, fields: Partial<TemplateColumn> = {}) =>
  ({ id: 1, column_key, data_type: 'INTEGER', is_enabled: 1, ...fields }) as TemplateColumn

it.each<[string, Answer, Partial<TemplateColumn>, string | undefined]>([
  ['total_screened', '0', { is_required: 1 }, 'Required'],
  ['total_male', '0', { is_required: 1 }, undefined],
  ['total_male', '', { is_required: '1' }, 'Required'],
  ['total_male', '', {}, undefined],
  ['cases', '-5', { min_value: 0 }, 'Cannot be negative'],
  ['cases', '7', { max_value: 5 }, 'Maximum 5'],
  ['cases', '2', { min_value: 3 }, 'Minimum 3'],
  ['cases', '2', { min_value: null, max_value: null }, undefined],
  ['cases', '12a', {}, 'Whole numbers only'],
  ['cases', '1,000', {}, 'Whole numbers only'],
  ['litres', '2,5', { data_type: 'DECIMAL' }, undefined],
  ['litres', '.5', { data_type: 'DECIMAL' }, undefined],
  ['litres', '5.', { data_type: 'DECIMAL' }, undefined],
  ['litres', '1,000', { data_type: 'DECIMAL' }, 'Numbers only, up to two decimals'],
  ['share', '101', { data_type: 'PERCENT', max_value: 50 }, 'Must be 0-100'],
  ['share', '-5', { data_type: 'PERCENT' }, 'Must be 0-100'],
  ['remark', '  ', { data_type: 'TEXT', is_required: true }, 'Required'],
  ['choice', '', { data_type: 'SELECT', is_required: 1, select_options: ['Good'] }, 'Required'],
  ['choice', '', { data_type: 'SELECT', is_required: 1, select_options: [] }, undefined],
  ['ready', false, { data_type: 'BOOLEAN', is_required: 1 }, undefined],
])('%s answered "%s" with %j: %s', (key, answer, fields, fault) => {
  expect(answerFault(column(key, fields), answer)).toBe(fault)
})

const report = (period_start: string, period_end: string, answers: Record<string, Answer> = {}) => ({
  template_id: 3,
  period_start,
  period_end,
  notes: '  ',
  answers,
})

describe('a period', () => {
  it.each([
    ['2026-03-01', '2026-03-01', 1, undefined],
    ['2026-03-28', '2026-04-03', 7, undefined],
    ['2026-03-02', '2026-03-01', 0, 'Must be on or after the start date'],
    ['2026-03-02', '', 0, 'Required'],
  ])('from %s to "%s" covers %s days', (from, to, days, fault) => {
    expect(daysCovered(from, to)).toBe(days)
    expect(reportFaults(report(from, to), []).period_end).toBe(fault)
  })
})

it('submits a 0 and a "no", but nothing for an empty answer or a column that is switched off', () => {
  const columns = [
    column('total_screened', { id: 11 }),
    column('total_male', { id: 12, is_enabled: 0 }),
    column('deaths', { id: 13 }),
    column('litres', { id: 14, data_type: 'DECIMAL' }),
    column('ready', { id: 15, data_type: 'BOOLEAN' }),
    column('remark', { id: 16, data_type: 'TEXT' }),
    column('visit', { id: 17, data_type: 'DATE' }),
  ]
  const template = { id: 3, template_code: 'TALLY_V1', version: 2, columns } as AggregatedTemplate
  const answers = {
    total_screened: '12',
    total_male: '5',
    deaths: '0',
    litres: '2,5',
    ready: false,
    remark: '',
  }
  const submission = buildSubmission(
    { id: 7, poe_code: 'QL-ORVANECI-001' },
    template,
    report('2026-03-01', '2026-03-01', { ...answers, visit: '2026-02-20' }),
  )
  expect(submission).toMatchObject({
    period_start: '2026-03-01 00:00:00',
    period_end: '2026-03-01 23:59:59',
    total_screened: 12,
    total_male: 0,
    notes: null,
    template_version: 2,
    sync_status: 'UNSYNCED',
  })
  const none = { value_numeric: null, value_text: null, value_boolean: null }
  expect(submission.template_values).toMatchObject([
    { ...none, template_column_id: 11, value_numeric: 12 },
    { ...none, column_key: 'deaths', value_numeric: 0 },
    { ...none, column_key: 'litres', value_numeric: 2.5 },
    { ...none, column_key: 'ready', value_boolean: false },
    { ...none, column_key: 'visit', value_text: '2026-02-20' },
  ])
})
