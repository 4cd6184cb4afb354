import { APP_CONFIG } from '@/core/appConfig'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import type { RecordEnvelope } from '@/db/recordTypes'

type Reported = Exclude<keyof AggregatedSubmission, keyof RecordEnvelope | 'is_local_draft'>

/** The one wire form of an aggregated report. */
export const buildAggregatedBody = (report: AggregatedSubmission, userId: number | null | undefined) =>
  ({
    client_uuid: report.client_uuid,
    reference_data_version: report.reference_data_version,
    submitted_by_user_id: report.created_by_user_id || userId,
    period_start: report.period_start,
    period_end: report.period_end,
    total_screened: report.total_screened ?? 0,
    total_male: report.total_male ?? 0,
    total_female: report.total_female ?? 0,
    total_other: 0,
    total_unknown_gender: 0,
    total_symptomatic: report.total_symptomatic ?? 0,
    total_asymptomatic: report.total_asymptomatic ?? 0,
    total_referrals: report.total_referrals ?? 0,
    total_alerts: report.total_alerts ?? 0,
    notes: report.notes || null,
    template_id: report.template_id ?? null,
    template_code: report.template_code ?? null,
    template_version: report.template_version ?? null,
    template_values: Array.isArray(report.template_values) ? report.template_values : [],
    device_id: report.device_id,
    app_version: report.app_version || APP_CONFIG.VERSION,
    platform: report.platform || 'ANDROID',
    record_version: report.record_version,
  }) satisfies Record<Reported, unknown> & Record<string, unknown>
