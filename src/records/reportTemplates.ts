import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { isFlagSet } from '@/core/text'

/* The vocabulary of aggregated reports. */

const FREQUENCIES: Readonly<Record<string, { label: string; rank: number; colour: string }>> = {
  DAILY: { label: 'Daily', rank: 1, colour: '#059669' },
  WEEKLY: { label: 'Weekly', rank: 2, colour: '#1E40AF' },
  MONTHLY: { label: 'Monthly', rank: 3, colour: '#9333EA' },
  QUARTERLY: { label: 'Quarterly', rank: 4, colour: '#CA8A04' },
  AD_HOC: { label: 'Ad-hoc', rank: 5, colour: '#64748B' },
  EVENT: { label: 'Event-based', rank: 6, colour: '#DC2626' },
}
const OTHER_FREQUENCY = { label: 'Report', rank: 99, colour: '#1E40AF' }
const frequencyOf = ({ reporting_frequency: key }: Pick<AggregatedTemplate, 'reporting_frequency'>) =>
  Object.hasOwn(FREQUENCIES, key) ? FREQUENCIES[key]! : OTHER_FREQUENCY

export const frequencyLabel = (template: Pick<AggregatedTemplate, 'reporting_frequency'>): string =>
  frequencyOf(template).label

/** The template's own colour goes into a style, so nothing but a colour passes. */
export const templateColour = (
  template: Pick<AggregatedTemplate, 'colour' | 'reporting_frequency'>,
): string => (/^#[0-9a-f]{6}$/i.test(template.colour ?? '') ? template.colour! : frequencyOf(template).colour)

/** Published templates in the order in which they fall due. */
export const inHubOrder = <T extends AggregatedTemplate>(templates: readonly T[]): T[] =>
  templates
    .filter(({ status }) => status === 'PUBLISHED')
    .sort(
      (a, b) =>
        frequencyOf(a).rank - frequencyOf(b).rank ||
        (a.template_name ?? '').localeCompare(b.template_name ?? ''),
    )

export const DATA_TYPES = ['INTEGER', 'DECIMAL', 'TEXT', 'BOOLEAN', 'DATE', 'PERCENT', 'SELECT'] as const
export const AGGREGATIONS = ['SUM', 'AVG', 'MIN', 'MAX', 'COUNT', 'LATEST', 'NONE'] as const
export const CATEGORIES = [
  'CORE',
  'GENDER',
  'AGE',
  'SYMPTOMS',
  'DISEASE',
  'OUTCOMES',
  'TRAVEL',
  'CONVEYANCE',
  'ENVIRONMENT',
  'VACCINE',
  'LAB',
  'QUALITY',
  'CUSTOM',
] as const

export const isNumeric = ({ data_type }: Pick<TemplateColumn, 'data_type'>): boolean =>
  ['INTEGER', 'DECIMAL', 'PERCENT'].includes(data_type)

/** A drop-down without choices can't be answered, so it can't be required: nobody could send that report. */
export const isRequired = ({
  data_type,
  is_required,
  select_options,
}: Pick<TemplateColumn, 'data_type'> & {
  is_required: unknown
  select_options?: readonly unknown[] | null
}) => isFlagSet(is_required) && (data_type !== 'SELECT' || Boolean(select_options?.length))

export const isColumnKey = (text: string): boolean => /^[a-z][a-z0-9_]{1,59}$/.test(text)
export const isTemplateCode = (text: string): boolean => /^[A-Z][A-Z0-9_]{1,59}$/.test(text)

export const enabledColumns = (columns: readonly TemplateColumn[]): TemplateColumn[] =>
  columns.filter(({ is_enabled }) => isFlagSet(is_enabled))

/** Columns under their category, known categories first and in their order. */
export function byCategory<C extends { category?: string | null }>(
  columns: readonly C[],
): { category: string; columns: C[] }[] {
  const groups = new Map<string, C[]>(CATEGORIES.map((category) => [category, []]))
  for (const column of columns) {
    const category = column.category || 'CUSTOM'
    const group = groups.get(category)
    if (group) group.push(column)
    else groups.set(category, [column])
  }
  return [...groups]
    .map(([category, members]) => ({ category, columns: members }))
    .filter(({ columns: members }) => members.length)
}
