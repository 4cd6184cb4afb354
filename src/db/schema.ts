import type { AggregatedSubmission, CachedTemplate } from './aggregatedRecords'
import type { StoredPoeContact } from './poeContactRecord'
import type { StoredFollowup } from './alertTypes'
import type { LocalUserRecord } from './accountRecord'
import type { SelfScreeningSummary } from './selfScreeningRecord'
import type {
  CaseAction,
  CaseAlert,
  CaseExposure,
  CaseSample,
  CaseSuspectedDisease,
  CaseSymptom,
  CaseTravelCountry,
  PrimaryScreening,
  ReferralNotification,
  SecondaryCase,
  TracedContact,
} from './recordTypes'

export const STORES = Object.freeze({
  USERS_LOCAL: 'users_local',
  PRIMARY_SCREENINGS: 'primary_screenings',
  NOTIFICATIONS: 'notifications',
  SECONDARY_SCREENINGS: 'secondary_screenings',
  SECONDARY_SYMPTOMS: 'secondary_symptoms',
  SECONDARY_EXPOSURES: 'secondary_exposures',
  SECONDARY_ACTIONS: 'secondary_actions',
  SECONDARY_SAMPLES: 'secondary_samples',
  SECONDARY_TRAVEL_COUNTRIES: 'secondary_travel_countries',
  SECONDARY_SUSPECTED_DISEASES: 'secondary_suspected_diseases',
  ALERTS: 'alerts',
  ALERT_FOLLOWUPS: 'alert_followups',
  AGGREGATED_SUBMISSIONS: 'aggregated_submissions',
  AGGREGATED_TEMPLATES_CACHE: 'aggregated_templates_cache',
  POE_NOTIFICATION_CONTACTS: 'poe_notification_contacts',
  TRACED_CONTACTS: 'traced_contacts',
  SELF_SCREENINGS_CACHE: 'self_screenings_cache',
  SYNC_BATCHES: 'sync_batches',
  SYNC_BATCH_ITEMS: 'sync_batch_items',
} as const)

export type StoreName = (typeof STORES)[keyof typeof STORES]

/** Key path and indexes of each store, in the order in which a new database gets them. */
export const STORE_CATALOGUE = {
  users_local: {
    key: 'client_uuid',
    indexes: ['sync_status', 'role_key', 'country_code', 'is_active', 'username', 'username_ci', 'email_ci'],
  },
  primary_screenings: {
    key: 'client_uuid',
    indexes: [
      'sync_status',
      'poe_code',
      'captured_at',
      'captured_by_user_id',
      'referral_created',
      'symptoms_present',
    ],
  },
  notifications: {
    key: 'client_uuid',
    indexes: ['sync_status', 'poe_code', 'primary_screening_id', 'status', 'notification_type', 'priority'],
  },
  secondary_screenings: {
    key: 'client_uuid',
    indexes: [
      'sync_status',
      'poe_code',
      'case_status',
      'primary_screening_id',
      'notification_id',
      'opened_by_user_id',
      'poe_code+risk_level+opened_at',
    ],
  },
  secondary_symptoms: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  secondary_exposures: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  secondary_actions: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  secondary_samples: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  secondary_travel_countries: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  secondary_suspected_diseases: { key: 'client_uuid', indexes: ['secondary_screening_id'] },
  alerts: {
    key: 'client_uuid',
    indexes: ['sync_status', 'poe_code', 'status', 'risk_level', 'secondary_screening_id', 'created_at'],
  },
  alert_followups: {
    key: 'client_uuid',
    indexes: ['sync_status', 'poe_code', 'alert_id', 'alert_client_uuid', 'status', 'due_at', 'action_code'],
  },
  aggregated_submissions: {
    key: 'client_uuid',
    indexes: ['sync_status', 'poe_code', 'period_start', 'district_code', 'template_id'],
  },
  aggregated_templates_cache: {
    key: 'id',
    indexes: ['country_code', 'status', 'reporting_frequency', 'is_default'],
  },
  poe_notification_contacts: {
    key: 'client_uuid',
    indexes: ['sync_status', 'poe_code', 'country_code', 'district_code', 'level'],
  },
  traced_contacts: {
    key: 'client_uuid',
    indexes: [
      'sync_status',
      'secondary_screening_id',
      'destination_district_id',
      'country_code',
      'created_by_user_id',
    ],
  },
  self_screenings_cache: {
    key: 'public_ref',
    indexes: ['risk_band', 'intended_poe_code', 'pass_status', 'is_flagged', 'created_at'],
  },
  sync_batches: { key: 'client_batch_uuid', indexes: ['status', 'device_id'] },
  sync_batch_items: { key: 'entity_client_uuid', indexes: ['sync_batch_id', 'entity_type'] },
} as const satisfies Record<StoreName, { key: string; indexes: readonly string[] }>

/** What an index goes by: a field, or several in turn. */
export const indexPath = (index: string): string | string[] =>
  index.includes('+') ? index.split('+') : index

export const STORE_NAMES = Object.keys(STORE_CATALOGUE) as StoreName[]

export const STORE_KEY_PATHS: Readonly<Record<StoreName, string>> = Object.freeze(
  Object.fromEntries(STORE_NAMES.map((store) => [store, STORE_CATALOGUE[store].key])) as Record<
    StoreName,
    string
  >,
)

export type StoreIndex<S extends StoreName> = (typeof STORE_CATALOGUE)[S]['indexes'][number]

interface TypedStores {
  primary_screenings: PrimaryScreening
  notifications: ReferralNotification
  secondary_screenings: SecondaryCase
  secondary_symptoms: CaseSymptom
  secondary_exposures: CaseExposure
  secondary_actions: CaseAction
  secondary_samples: CaseSample
  secondary_travel_countries: CaseTravelCountry
  secondary_suspected_diseases: CaseSuspectedDisease
  alerts: CaseAlert
  traced_contacts: TracedContact
  users_local: LocalUserRecord
  alert_followups: StoredFollowup
  aggregated_submissions: AggregatedSubmission
  poe_notification_contacts: StoredPoeContact
  aggregated_templates_cache: CachedTemplate
  self_screenings_cache: SelfScreeningSummary
  sync_batches: { client_batch_uuid: string; [field: string]: unknown }
  sync_batch_items: { entity_client_uuid: string; [field: string]: unknown }
}

/** What a store holds: `dbGet(STORES.ALERTS, …)` is an alert. */
export type StoreRecord<S extends StoreName> = TypedStores[S]
