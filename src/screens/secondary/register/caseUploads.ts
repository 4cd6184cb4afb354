import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { isFlagSet } from '@/core/text'
import { dbGet, dbGetByIndex, inTransaction } from '@/db/operations'
import type { CaseSample, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import type { RecordUpload } from '@/frames/register/useRecordUploads'
import { CASE_LISTS, CASE_ROW_STORES } from '@/records/caseFields'
import { transmitCase, type CaseTransmission } from '@/sync/caseTransmission'

const STORE = STORES.SECONDARY_SCREENINGS

/** Details that older cases hold and the case form no longer asks for. */
const OLDER_FIELDS = [
  'traveler_initials',
  'traveler_anonymous_code',
  'traveler_occupation',
  'residence_address_text',
  'alternative_phone',
  'email',
  'destination_address_text',
  'emergency_contact_name',
  'emergency_contact_phone',
  'embarkation_port_city',
  'seat_number',
  'departure_datetime',
  'disposition_details',
  'planned_length_of_stay_days',
] as const

const SCOPE_FIELDS = ['country_code', 'province_code', 'pheoc_code', 'district_code', 'poe_code'] as const

const asSent = ({ sample_type, sample_identifier, lab_destination, collected_at }: CaseSample) => ({
  sample_collected: 1,
  sample_type: sample_type || null,
  sample_identifier: sample_identifier || null,
  lab_destination: lab_destination || null,
  collected_at: collected_at || null,
})

/** What the register sends beside that which every uploader of a case does. */
async function besideOf(caseUuid: string) {
  const record = (await dbGet(STORE, caseUuid)) as (SecondaryCase & Record<string, unknown>) | null
  if (!record) throw new Error('Record not found in IDB')
  const fieldsOf = (names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, record[name] ?? null]))
  const samples = await dbGetByIndex(CASE_LISTS.samples, 'secondary_screening_id', caseUuid)
  const collected = samples.filter(({ sample_collected }) => isFlagSet(sample_collected)).map(asSent)
  return {
    header: { idempotency_key: record.idempotency_key || caseUuid, ...fieldsOf(SCOPE_FIELDS) },
    // What this device never knew of a case must not empty it on the server.
    ...(!record.is_partial && { case: { ...fieldsOf(OLDER_FIELDS), samples: collected } }),
  }
}

/** What to tell the officer of a transmission. */
function toldOf({ outcome }: CaseTransmission): Omit<RecordUpload, 'record'> {
  switch (outcome.kind) {
    case 'followed':
      return {
        failure: null,
        isAnswered: true,
        ...(outcome.status === 'CLOSED' && { success: 'Reconciled — already closed on server.' }),
      }
    case 'refused':
      return {
        failure: `Sync failed${outcome.step === 'header' ? ' (Phase 1)' : ''}: ${outcome.why}`,
        isAnswered: true,
      }
    case 'unheard':
      return { failure: `Sync error: ${outcome.why}`, isAnswered: false }
    case 'unsent':
      return { failure: `Sync error: ${outcome.why}`, isAnswered: true }
    case 'stale':
      return { failure: 'Sync error: the case is being changed elsewhere', isAnswered: true }
    default:
      return { failure: null, isAnswered: true }
  }
}

/** Sends one case now. */
export async function uploadCase(caseUuid: string): Promise<RecordUpload> {
  try {
    const userId = readSignedInUser().id
    if (!userId) throw new Error('No auth user_id')
    const sender = { userId, codes: 'stored', beside: await besideOf(caseUuid), refusedAs: 'FAILED' } as const
    const sent = await transmitCase(caseUuid, sender)
    return { record: sent.record, ...toldOf(sent) }
  } catch (error) {
    return {
      record: await dbGet(STORE, caseUuid).catch(() => null),
      failure: `Sync error: ${messageOf(error) || 'Unknown'}`,
      isAnswered: true,
    }
  }
}

/** Deletes a case with its lists, and with an alert that the server would take on the case alone. */
export async function deleteCase(caseUuid: string): Promise<null> {
  const hanging = [...CASE_ROW_STORES, STORES.ALERTS]
  await inTransaction([STORE, ...hanging], 'The case was not deleted', async (transaction) => {
    transaction.delete(STORE, caseUuid)
    for (const store of hanging)
      for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', caseUuid))
        if (store !== STORES.ALERTS || !serverIdOf(await transaction.get(STORES.ALERTS, key)))
          transaction.delete(store, key)
  })
  return null
}
