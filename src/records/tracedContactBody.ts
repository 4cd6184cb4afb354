import type { SyncFields, TracedContact } from '@/db/recordTypes'

type Entered = Exclude<keyof TracedContact, keyof SyncFields | 'country_code' | 'created_at'>

/** The one wire form of a traced contact; `caseId` is the server's id of the case, if it has one yet. */
export const buildTracedContactBody = (contact: TracedContact, caseId: number | string | null) =>
  ({
    client_uuid: contact.client_uuid,
    created_by_user_id: Number(contact.created_by_user_id) || null,
    secondary_screening_id: caseId,
    surname: contact.surname ?? null,
    first_names: contact.first_names ?? null,
    sex: contact.sex ?? null,
    date_of_birth: contact.date_of_birth ?? null,
    nationality_country_code: contact.nationality_country_code ?? null,
    passport_number: contact.passport_number ?? null,
    phone: contact.phone ?? null,
    destination_address_text: contact.destination_address_text ?? null,
    destination_district_id: contact.destination_district_id ?? null,
    seat_number: contact.seat_number ?? null,
    contact_type: contact.contact_type ?? null,
    notes: contact.notes ?? null,
    record_version: contact.record_version || 1,
  }) satisfies Record<Entered, unknown> & Record<string, unknown>
