/*
 * Stores report templates and their questions in two tables, joined by template_id, and prepares
 * the two templates that a country starts with. New rows get their defaults in addTemplate and
 * addColumn, and a template has to be added first because its columns need its id. Deletion is a
 * mark on the row, which the lookups by id and the column list filter out. Column counts are not
 * stored; templateItem works them out at each read.
 */
import { isFlagSet } from '@/core/text'
import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import type { Database } from '../store/database'
import type { Row } from '../store/table'
import { now } from '../times'
import { BASELINE, DAILY_KEYS } from './reportTemplates.data'

/**
 * Left out of the stored row because they follow from the column table and would go stale with
 * each change to it.
 */
type CountedFields = 'columns' | 'columns_total' | 'columns_enabled'

export interface StoredTemplate extends Row, Omit<AggregatedTemplate, CountedFields> {
  created_at: string
  updated_at: string
  deleted_at: string | null
}

export interface StoredColumn extends Row, TemplateColumn {
  template_id: number
  deleted_at: string | null
}

/**
 * Gives the bare table, rows marked as deleted included; heldTemplate is the lookup that hides
 * them.
 */
export const templatesOf = (database: Database) => database.table<StoredTemplate>('aggregated_templates')
const columnTable = (database: Database) => database.table<StoredColumn>('aggregated_template_columns')

/** The questions of a template in the order in which they are asked. */
export const columnsOf = (database: Database, templateId: number): StoredColumn[] =>
  columnTable(database)
    .where('template_id', templateId)
    .filter(({ deleted_at }) => !deleted_at)
    .sort((one, other) => one.display_order - other.display_order)

/**
 * An unknown id and a deleted column give the same answer, undefined, so callers need only one
 * check.
 */
export function heldColumn(database: Database, id: number): StoredColumn | undefined {
  const column = columnTable(database).get(id)
  return column?.deleted_at ? undefined : column
}

export function heldTemplate(database: Database, id: number): StoredTemplate | undefined {
  const template = templatesOf(database).get(id)
  return template?.deleted_at ? undefined : template
}

/**
 * Stamps updated_at on a copy, over whatever the caller put there. Go on with the returned
 * template, as the argument keeps the old time.
 */
export function writeTemplate(database: Database, changed: StoredTemplate): StoredTemplate {
  const template = { ...changed, updated_at: now() }
  database.write(templatesOf(database).change(template))
  return template
}

/**
 * Touches the column alone; the updated_at of its template stays as it was.
 */
export const writeColumn = (database: Database, column: StoredColumn): void =>
  database.write(columnTable(database).change(column))

/** These are part of every report, whoever designs it. */
const CORE_KEYS: readonly string[] = [
  'total_screened',
  'total_male',
  'total_female',
  'total_symptomatic',
  'total_asymptomatic',
]

type NewColumn = Pick<TemplateColumn, 'column_key' | 'column_label'> & Partial<TemplateColumn>

export function addColumn(database: Database, templateId: number, fields: NewColumn): StoredColumn {
  const table = columnTable(database)
  // Deleted columns are not counted, so the number of a deleted last column is given out again.
  const orders = columnsOf(database, templateId).map(({ display_order }) => display_order)
  // What stands before `...fields` is a default that the caller may replace; what follows is fixed
  // here. Leave a field out to get its default, since an explicit undefined would replace it too.
  // The 0 in Math.max serves a template without columns, which starts at 1; after orders 1, 2 and
  // 5 comes 6.
  const column: StoredColumn = {
    category: 'CUSTOM',
    data_type: 'INTEGER',
    is_required: 0,
    is_enabled: 1,
    min_value: null,
    max_value: null,
    select_options: null,
    help_text: null,
    placeholder: null,
    dashboard_visible: 1,
    report_visible: 1,
    aggregation_fn: 'SUM',
    ...fields,
    id: table.newId(),
    template_id: templateId,
    is_core: CORE_KEYS.includes(fields.column_key) ? 1 : 0,
    display_order: Math.max(0, ...orders) + 1,
    deleted_at: null,
  }
  writeColumn(database, column)
  return column
}

type NewTemplate = Pick<AggregatedTemplate, 'country_code' | 'template_code' | 'template_name'> &
  Partial<AggregatedTemplate>

export function addTemplate(database: Database, fields: NewTemplate): StoredTemplate {
  const at = now()
  // As in addColumn, only the values before `...fields` can be replaced. writeTemplate sets
  // updated_at anew, so it may lie slightly after created_at.
  return writeTemplate(database, {
    description: null,
    version: 1,
    status: 'DRAFT',
    is_default: 0,
    is_active: 0,
    reporting_frequency: 'WEEKLY',
    icon: null,
    colour: null,
    locked: 0,
    locked_by_user_id: null,
    locked_at: null,
    ...fields,
    id: templatesOf(database).newId(),
    created_at: at,
    updated_at: at,
    deleted_at: null,
  })
}

/** A template as clients read it. */
export function templateItem(
  database: Database,
  template: StoredTemplate,
): Omit<AggregatedTemplate, 'columns'> {
  // Deleted columns are in neither count, while disabled ones are in the total only: 10 columns
  // with 3 disabled give 10 and 7.
  const columns = columnsOf(database, template.id)
  return {
    ...template,
    columns_total: columns.length,
    columns_enabled: columns.filter(({ is_enabled }) => isFlagSet(is_enabled)).length,
  }
}

/** The two templates that a country starts with. */
export function prepareTemplates(database: Database): void {
  // A template marked as deleted is still a row and counts here, so deleted starting templates do
  // not come back.
  if (templatesOf(database).size) return
  const country_code = BUILTIN_POE_BUNDLE.poes[0]!.country
  // Replaces the DRAFT and inactive defaults of addTemplate, so both templates can be used at
  // once.
  const published = { country_code, status: 'PUBLISHED', is_active: 1 }
  const baseline = addTemplate(database, {
    ...published,
    template_code: 'WHO_BASELINE_POE_V1',
    template_name: 'Weekly IDSR baseline',
    description: 'Travellers screened, symptoms, outcomes and checks of the week, for the national bulletin.',
    is_default: 1,
    reporting_frequency: 'WEEKLY',
    colour: '#1E40AF',
  })
  const daily = addTemplate(database, {
    ...published,
    template_code: 'DAILY_POE_TALLY_V1',
    template_name: 'Daily POE tally',
    description: 'Lightweight daily screening count.',
    reporting_frequency: 'DAILY',
    colour: '#059669',
  })
  for (const [category, questions] of Object.entries(BASELINE))
    for (const [column_key, column_label, data_type = 'INTEGER', choices] of questions) {
      // PERCENT is averaged because adding shares up would mean nothing. Types not in the small
      // map, such as TEXT, DATE and SELECT, keep the latest answer: main_origin becomes LATEST,
      // forms_complete AVG.
      const column = {
        column_key,
        column_label,
        category,
        data_type,
        select_options: choices ? [...choices] : null,
        is_required: CORE_KEYS.includes(column_key) ? 1 : 0,
        aggregation_fn: { INTEGER: 'SUM', PERCENT: 'AVG', BOOLEAN: 'COUNT' }[data_type] ?? 'LATEST',
      }
      // Each template numbers its own columns, so the daily one has no gaps where it skips a
      // question.
      addColumn(database, baseline.id, column)
      if (DAILY_KEYS.includes(column_key)) addColumn(database, daily.id, column)
    }
}
