import { readSignedInUser, type SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { detectPlatform, getDeviceId } from '@/db/device'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbAtomicWrite, dbPut, inTransaction, type WriteTransaction } from '@/db/operations'
import type {
  PrimaryScreening,
  ReferralNotification,
  ReferralPriority,
  TravelDirection,
} from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { doubtActivity } from './officerActivity'
import { FEVER_C, HIGH_FEVER_C } from './temperature'

/** The signs that a primary officer ticks, in the order of the form. */
export const CARDINAL_SIGNS = Object.freeze([
  'temperature',
  'vomiting',
  'diarrhea',
  'bleeding_bruising',
  'confusion_recent_onset',
  'skin_rash',
  'cough',
  'obviously_unwell',
] as const)
export type CardinalSign = (typeof CARDINAL_SIGNS)[number]

export interface CaptureValues {
  direction: TravelDirection
  gender: 'MALE' | 'FEMALE'
  /** As typed; empty when not measured. */
  temperature: string
  symptomsPresent: boolean
  name: string
  /** In the order in which they were ticked. */
  signs: readonly CardinalSign[]
  client_uuid?: string | null
  document?: Partial<
    Pick<
      PrimaryScreening,
      | 'traveler_nationality_country_code'
      | 'travel_document_type'
      | 'travel_document_number'
      | 'traveler_age_years'
      | 'traveler_dob'
    >
  >
}

export interface Capture {
  screening: PrimaryScreening
  referral: ReferralNotification | null
}

type Officer = Partial<SessionRecord>

export function referralPriority(temperature: number | null): ReferralPriority {
  if (temperature !== null && temperature >= HIGH_FEVER_C) return 'CRITICAL'
  return temperature !== null && temperature >= FEVER_C ? 'HIGH' : 'NORMAL'
}

const deviceTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone

/** Degrees as typed, with a point or a comma: null when there are none, NaN when it is no number. */
export function typedTemperature(text: string): number | null {
  const typed = text.trim().replace(',', '.')
  if (!typed) return null
  return /^-?(\d+\.?\d*|\.\d+)$/.test(typed) ? Number(typed) : NaN
}

export function buildScreening(officer: Officer, values: CaptureValues): PrimaryScreening {
  const temperature = typedTemperature(values.temperature)
  const { document = {} } = values
  return makeRecordEnvelope(officer, {
    client_uuid: values.client_uuid ?? newUuid(),
    traveler_direction: values.direction,
    gender: values.gender,
    traveler_full_name: values.name.trim() || null,
    temperature_value: temperature,
    temperature_unit: temperature === null ? null : ('C' as const),
    symptoms_present: values.symptomsPresent ? (1 as const) : (0 as const),
    quick_symptoms_json: values.signs.length
      ? JSON.stringify(values.signs.map((sign) => `cardinal:${sign}`))
      : null,
    captured_at: nowTimestamp(),
    captured_timezone: deviceTimeZone(),
    referral_created: values.symptomsPresent ? (1 as const) : (0 as const),
    record_status: 'COMPLETED' as const,
    void_reason: null,
    traveler_nationality_country_code: document.traveler_nationality_country_code || null,
    travel_document_type: document.travel_document_type || null,
    travel_document_number: document.travel_document_number || null,
    traveler_age_years: document.traveler_age_years ?? null,
    traveler_dob: document.traveler_dob || null,
  })
}

function reasonText(officer: Officer, screening: PrimaryScreening, priority: ReferralPriority): string {
  const { temperature_value: temperature, temperature_unit: unit } = screening
  return [
    'Symptoms present.',
    `Direction: ${screening.traveler_direction}.`,
    `Sex: ${screening.gender}.`,
    `Temp: ${temperature === null ? 'Not measured' : `${temperature.toFixed(1)}°${unit}`}.`,
    `Priority: ${priority}.`,
    `Traveler: ${screening.traveler_full_name ?? '—'}.`,
    `POE: ${officer.poe_code}.`,
    `Officer: ${officer.full_name || officer.username || 'Officer'}.`,
  ].join(' ')
}

/** Asks for a secondary screening. It is never uploaded: the server raises its own referral. */
function buildReferral(officer: Officer, screening: PrimaryScreening): ReferralNotification {
  const priority = referralPriority(screening.temperature_value)
  const { captured_at } = screening
  return {
    client_uuid: newUuid(),
    reference_data_version: APP_CONFIG.REFERENCE_DATA_VER,
    country_code: screening.country_code,
    province_code: screening.province_code,
    pheoc_code: screening.pheoc_code,
    district_code: screening.district_code,
    poe_code: screening.poe_code,
    primary_screening_id: screening.client_uuid,
    primary_uuid: screening.client_uuid,
    created_by_user_id: screening.created_by_user_id,
    notification_type: 'SECONDARY_REFERRAL',
    status: 'OPEN',
    priority,
    reason_code: 'PRIMARY_SYMPTOMS_DETECTED',
    reason_text: reasonText(officer, screening, priority),
    assigned_role_key: 'POE_SECONDARY',
    assigned_user_id: null,
    opened_at: null,
    closed_at: null,
    device_id: getDeviceId(),
    app_version: APP_CONFIG.VERSION,
    platform: detectPlatform(),
    record_version: 1,
    sync_status: 'UNSYNCED',
    synced_at: null,
    last_sync_error: null,
    sync_attempt_count: 0,
    created_at: captured_at,
    updated_at: captured_at,
    captured_at,
    gender: screening.gender,
    traveler_full_name: screening.traveler_full_name,
    traveler_direction: screening.traveler_direction,
    temperature_value: screening.temperature_value,
    temperature_unit: screening.temperature_unit,
    screener_name: officer.full_name || officer.username || null,
  }
}

/** Stores a traveller; a symptomatic one together with the referral, or neither. */
export async function captureScreening(officer: Officer, values: CaptureValues): Promise<Capture> {
  const screening = buildScreening(officer, values)
  if (!values.symptomsPresent) {
    await dbPut(STORES.PRIMARY_SCREENINGS, screening, 'strict')
    return { screening, referral: null }
  }
  const referral = buildReferral(officer, screening)
  await dbAtomicWrite(
    [
      { store: STORES.PRIMARY_SCREENINGS, record: screening },
      { store: STORES.NOTIFICATIONS, record: referral },
    ],
    'strict',
  )
  return { screening, referral }
}

export const VOID_REASON_MIN_LENGTH = 10

/**
 * Closes what a screening was referred with, unless somebody is examining the traveller: that case has to be
 * finished.
 */
export async function closeReferrals(
  transaction: WriteTransaction,
  { client_uuid }: Pick<PrimaryScreening, 'client_uuid'>,
): Promise<void> {
  const now = nowTimestamp()
  for (const key of await transaction.keysByIndex(
    STORES.NOTIFICATIONS,
    'primary_screening_id',
    client_uuid,
  )) {
    const referral = await transaction.get(STORES.NOTIFICATIONS, key)
    if (referral?.status !== 'OPEN') continue
    transaction.put(STORES.NOTIFICATIONS, {
      ...referral,
      status: 'CLOSED',
      closed_at: now,
      sync_status: 'UNSYNCED',
      record_version: nextVersion(referral),
      updated_at: now,
    })
  }
}

/** Marks a screening void and closes its referrals. False when the record is gone or the reason too short. */
export async function voidScreening(clientUuid: string, reason: string): Promise<boolean> {
  const void_reason = reason.trim()
  if (void_reason.length < VOID_REASON_MIN_LENGTH) return false
  const stores = [STORES.PRIMARY_SCREENINGS, STORES.NOTIFICATIONS]
  // The records are taken as stored now: an upload may have written to them since they were shown.
  const mark = async (transaction: WriteTransaction): Promise<boolean> => {
    const screening = await transaction.get(STORES.PRIMARY_SCREENINGS, clientUuid)
    if (!screening) return false
    // Voided in another tab, with the reason given there.
    if (screening.record_status === 'VOIDED') return true
    transaction.put(STORES.PRIMARY_SCREENINGS, {
      ...screening,
      record_status: 'VOIDED',
      void_reason,
      voided_by_user_id: readSignedInUser().id,
      sync_status: 'UNSYNCED',
      record_version: nextVersion(screening),
      updated_at: nowTimestamp(),
    })
    if (screening.referral_created === 1) await closeReferrals(transaction, screening)
    doubtActivity(screening)
    return true
  }
  return inTransaction(stores, 'void aborted', mark, 'strict')
}
