import { isFlagSet } from '@/core/text'
import type { TemplateColumn } from '@/db/aggregatedRecords'
import { t } from '@/i18n/displayLanguage'
import { isColumnKey, isRequired, isTemplateCode } from '@/records/reportTemplates'
import { numberOf } from '@/records/storeItems'
import type { NewColumn } from '../newColumn'
import { readTypedNumber } from '../typedNumber'

export type StartingPoint = 'BLANK' | 'WHO' | 'DAILY' | 'CLONE'

export const emptyDraft = () => ({
  id: null as number | null,
  template_name: '',
  template_code: '',
  description: '',
  reporting_frequency: 'WEEKLY',
  icon: null,
  colour: '#1E40AF',
  preset: null as StartingPoint | null,
})
export type TemplateDraft = ReturnType<typeof emptyDraft>

export interface WizardColumn {
  column_key: string
  column_label: string
  category: string
  data_type: string
  is_required: boolean
  is_enabled: boolean
  is_core: boolean
  /** As typed; empty is no limit. */
  min_value: string
  max_value: string
  select_options?: string[] | null
  help_text?: string | null
  placeholder?: string | null
  dashboard_visible: unknown
  report_visible: unknown
  aggregation_fn: string
  /** Added in this wizard: only such a column can be taken out again. */
  _local_new: boolean
}

const LONGEST_STEM = 54

export function deriveTemplateCode(name: string): string {
  if (!name.trim()) return ''
  const stem = name
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
  return `${stem.slice(0, LONGEST_STEM)}_V1`
}

export const purposeFaults = ({ template_name, template_code }: TemplateDraft) => ({
  template_name: template_name.trim().length < 3 ? t('At least 3 characters.') : undefined,
  template_code: isTemplateCode(template_code.trim())
    ? undefined
    : t('UPPERCASE letters, digits and _ only; must start with a letter.'),
})

const limitText = (limit: unknown) => String(numberOf(limit) ?? '')

export const toWizardColumn = (column: TemplateColumn): WizardColumn => ({
  column_key: column.column_key,
  column_label: column.column_label,
  category: column.category || 'CUSTOM',
  data_type: column.data_type,
  is_required: isRequired(column),
  is_enabled: isFlagSet(column.is_enabled),
  is_core: isFlagSet(column.is_core),
  min_value: limitText(column.min_value),
  max_value: limitText(column.max_value),
  select_options: column.select_options ?? null,
  help_text: column.help_text ?? null,
  placeholder: column.placeholder ?? null,
  dashboard_visible: column.dashboard_visible ?? 1,
  report_visible: column.report_visible ?? 1,
  aggregation_fn: column.aggregation_fn || 'SUM',
  _local_new: false,
})

const PLAIN = {
  min_value: '',
  max_value: '',
  dashboard_visible: 1,
  report_visible: 1,
  aggregation_fn: 'SUM',
} as const

/** What every report counts. */
export const blankPresetColumns = (): WizardColumn[] =>
  [
    ['total_screened', 'Total screened', 'CORE'],
    ['total_male', 'Total male', 'GENDER'],
    ['total_female', 'Total female', 'GENDER'],
    ['total_symptomatic', 'Total symptomatic', 'SYMPTOMS'],
    ['total_asymptomatic', 'Total asymptomatic', 'SYMPTOMS'],
  ].map(([column_key, column_label, category]) => ({
    ...PLAIN,
    column_key: column_key!,
    column_label: column_label!,
    category: category!,
    data_type: 'INTEGER',
    is_required: true,
    is_enabled: true,
    is_core: true,
    _local_new: false,
  }))

export function customColumnFault(
  { column_key, column_label }: NewColumn,
  columns: readonly WizardColumn[],
): string | null {
  if (!isColumnKey(column_key))
    return t('Key must be lowercase a-z/0-9/_ starting with a letter (2-60 chars).')
  if (columns.some((column) => column.column_key === column_key))
    return t('A column with this key already exists.')
  return column_label ? null : t('Label is required.')
}

const AGGREGATED_BY: Readonly<Record<string, string>> = { PERCENT: 'AVG', BOOLEAN: 'COUNT' }

export const customColumn = ({
  column_key,
  column_label,
  category,
  data_type,
  help_text,
}: NewColumn): WizardColumn => ({
  ...PLAIN,
  column_key,
  column_label,
  category,
  data_type,
  help_text,
  is_required: false,
  is_enabled: true,
  is_core: false,
  aggregation_fn: AGGREGATED_BY[data_type] ?? 'SUM',
  _local_new: true,
})

/** What is wrong with a column's limits: nobody could fill it. */
export function limitFault({ min_value, max_value }: WizardColumn): string | undefined {
  const [min, max] = [readTypedNumber(min_value), readTypedNumber(max_value)]
  if (Number.isNaN(min) || Number.isNaN(max)) return t('Numbers only, up to two decimals')
  return min !== null && max !== null && min > max ? t('The minimum is above the maximum') : undefined
}

/** A column as the server takes it. A value that it never had is left out. */
export const columnBody = (column: WizardColumn) => ({
  column_key: column.column_key,
  column_label: column.column_label,
  category: column.category,
  data_type: column.data_type,
  is_required: column.is_required,
  is_enabled: column.is_enabled,
  select_options: column.select_options ?? undefined,
  min_value: readTypedNumber(column.min_value),
  max_value: readTypedNumber(column.max_value),
  help_text: column.help_text,
  placeholder: column.placeholder,
  dashboard_visible: column.dashboard_visible ?? 1,
  report_visible: column.report_visible ?? 1,
  aggregation_fn: column.aggregation_fn || 'SUM',
})
