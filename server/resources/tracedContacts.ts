/*
 * Stores the contacts that devices report for a case. `CONTACT_FIELDS` pairs each field with its
 * reader and also gives `ServerContact` its type, so a new field is added in that one place. The
 * handler insists on a uuid and leaves the storing to `storeReceived`.
 */
import type { ScopeCodes } from '@/db/recordTypes'
import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid } from '../answers'
import { number, storeReceived, text, version, type FieldsOf, type ReceivedRecord } from '../domain/fields'
import { codesOf, NO_CODES } from '../domain/scope'
import type { Resource } from '../resource'

const CONTACT_FIELDS = {
  created_by_user_id: number,
  secondary_screening_id: number,
  surname: text,
  first_names: text,
  sex: text,
  date_of_birth: text,
  nationality_country_code: text,
  passport_number: text,
  phone: text,
  destination_address_text: text,
  destination_district_id: number,
  seat_number: text,
  contact_type: text,
  notes: text,
  record_version: version,
}

interface ServerContact extends ReceivedRecord, ScopeCodes, FieldsOf<typeof CONTACT_FIELDS> {}

export const tracedContacts: Resource = (api, { database }) => {
  api.post('/traced-contacts', async (c) => {
    const body = await bodyOf(c)
    if (!text(body.client_uuid)) return invalid(c, { client_uuid: ['The client_uuid is missing.'] })
    // An unknown creator does not stop the contact from being stored; it then gets `NO_CODES` in
    // place of the officer's scope codes.
    const officer = accountsOf(database).get(Number(body.created_by_user_id))
    const contacts = database.table<ServerContact>('traced_contacts')
    const { id, client_uuid, record_version } = storeReceived(
      database,
      contacts,
      CONTACT_FIELDS,
      body,
      officer ? codesOf(officer) : NO_CODES,
    )
    return accepted(c, { id, client_uuid, record_version }, 'Contact stored.')
  })
}
