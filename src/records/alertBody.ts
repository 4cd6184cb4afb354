import { APP_CONFIG } from '@/core/appConfig'
import type { CaseAlert, RecordEnvelope } from '@/db/recordTypes'

/** What an alert is raised with; how it goes on is told by commands of its own. */
type Raised = Exclude<
  keyof CaseAlert,
  keyof RecordEnvelope | 'status' | 'acknowledged_by_user_id' | 'acknowledged_at' | 'closed_at'
>

export interface AlertReferences {
  createdBy: number
  /** The server's id of the alert's case. */
  caseId: number | string
}

/** The one wire form of an alert. */
export const buildAlertBody = (alert: CaseAlert, { createdBy, caseId }: AlertReferences) =>
  ({
    client_uuid: alert.client_uuid,
    reference_data_version: alert.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
    created_by_user_id: createdBy,
    secondary_screening_id: caseId,
    generated_from: alert.generated_from || 'RULE_BASED',
    risk_level: alert.risk_level || 'HIGH',
    alert_code: alert.alert_code,
    alert_title: alert.alert_title || alert.alert_code,
    alert_details: alert.alert_details || null,
    routed_to_level: alert.routed_to_level || 'DISTRICT',
    ihr_tier: alert.ihr_tier || null,
    device_id: alert.device_id || 'unknown',
    app_version: alert.app_version || APP_CONFIG.VERSION,
    platform: alert.platform || 'ANDROID',
    record_version: alert.record_version || 1,
  }) satisfies Record<Raised, unknown> & Record<string, unknown>
