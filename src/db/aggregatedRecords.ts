import type { RecordEnvelope, RecordTime } from './recordTypes'

/** Arrives as 1, true or "1": read it with `isFlagSet`. */
type Mark = number | boolean | string | null

/** One question of a report template. */
export interface TemplateColumn {
  id: number
  column_key: string
  column_label: string
  category: string | null
  data_type: string
  is_required: Mark
  is_enabled: Mark
  is_core: Mark
  min_value: number | null
  max_value: number | null
  select_options: string[] | null
  help_text: string | null
  placeholder: string | null
  dashboard_visible: Mark
  report_visible: Mark
  /** How the server combines the column across reports. */
  aggregation_fn: string
  display_order: number
}

/** What the points of entry of a country are asked to count. */
export interface AggregatedTemplate {
  id: number
  country_code: string
  template_code: string
  template_name: string
  description: string | null
  version: number
  /** DRAFT, PUBLISHED or RETIRED. */
  status: string
  is_default: Mark
  is_active: Mark
  reporting_frequency: string
  icon: string | null
  colour: string | null
  columns_total: number
  columns_enabled: number
  columns: TemplateColumn[]
  locked?: Mark
  locked_by_user_id?: number | null
  locked_at?: string | null
}

export interface CachedTemplate extends AggregatedTemplate {
  cached_at: string
}

/** One answer; two of the three values are null. */
export interface TemplateValue {
  template_id: number
  template_column_id: number
  column_key: string
  data_type: string
  value_numeric: number | null
  value_text: string | null
  value_boolean: boolean | null
}

/** A filled template for a period. */
export interface AggregatedSubmission extends RecordEnvelope {
  submitted_by_user_id: number
  /** Calendar days with a time behind them: never shifted to another zone. */
  period_start: string
  period_end: string
  total_screened: number
  total_male: number
  total_female: number
  total_other: number
  total_unknown_gender: number
  total_symptomatic: number
  total_asymptomatic: number
  total_referrals?: number
  total_alerts?: number
  notes: string | null
  template_id: number
  template_code: string
  template_version: number
  template_values: TemplateValue[]
  is_local_draft: boolean
  deleted_at?: RecordTime | null
}
