import { countryOf } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { listedIn, requestJson } from '@/core/http'
import { newUuid } from '@/core/ids'
import { isOnline } from '@/core/online'
import { dbGet, inTransaction } from '@/db/operations'
import type { TracedContact } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import type { GeoTreeNode } from '@/services/geoTree/geoTree'

/* The contacts of a notifiable case, as the officer writes them down and as they are stored. */

const STORE = STORES.TRACED_CONTACTS
const REFERENCE_TIMEOUT_MS = 12_000

export interface ContactValues {
  surname: string
  first_names: string
  sex: 'UNKNOWN' | 'MALE' | 'FEMALE'
  date_of_birth: string
  nationality_country_code: string
  passport_number: string
  phone: string
  seat_number: string
  destination_address_text: string
  destination_district_id: number | null
  contact_type: string | null
  notes: string
}

/** Most characters that a field takes. */
export const CONTACT_LIMITS = {
  surname: 120,
  first_names: 150,
  nationality_country_code: 2,
  passport_number: 120,
  phone: 60,
  seat_number: 20,
  destination_address_text: 255,
  notes: 2000,
} as const

export const CONTACT_TYPES: Readonly<Record<string, string>> = {
  ADJACENT_SEAT: 'Adjacent seat',
  FAMILY: 'Family / travelling companion',
  CREW: 'Crew',
  OTHER: 'Other',
}

const emptyContact = (): ContactValues => ({
  surname: '',
  first_names: '',
  sex: 'UNKNOWN',
  date_of_birth: '',
  nationality_country_code: '',
  passport_number: '',
  phone: '',
  seat_number: '',
  destination_address_text: '',
  destination_district_id: null,
  contact_type: null,
  notes: '',
})

/** Whether somebody could be found by what is written down. */
export const isIdentifying = (values: ContactValues): boolean =>
  [values.surname, values.first_names, values.passport_number, values.phone].some((text) => text.trim()) ||
  values.destination_district_id !== null

const textOrNull = (text: string): string | null => text.trim() || null

/** Stores a contact afresh, as a further version of what is stored, so that a running upload counts as old. */
async function storeContact(
  client_uuid: string,
  values: ContactValues,
  caseLink: string | null,
): Promise<void> {
  const officer = readSignedInUser()
  await inTransaction([STORE], 'contact not stored', async (transaction) => {
    const stored = await transaction.get(STORE, client_uuid)
    const contact: TracedContact = {
      client_uuid,
      created_by_user_id: Number(officer.id),
      country_code: countryOf(officer),
      secondary_screening_id: caseLink,
      surname: textOrNull(values.surname),
      first_names: textOrNull(values.first_names),
      sex: values.sex,
      date_of_birth: values.date_of_birth || null,
      nationality_country_code: textOrNull(values.nationality_country_code.trim().toUpperCase().slice(0, 2)),
      passport_number: textOrNull(values.passport_number),
      phone: textOrNull(values.phone),
      destination_address_text: textOrNull(values.destination_address_text),
      destination_district_id: values.destination_district_id,
      seat_number: textOrNull(values.seat_number),
      contact_type: values.contact_type,
      notes: textOrNull(values.notes),
      sync_status: 'UNSYNCED',
      record_version: stored ? nextVersion(stored) : 1,
      created_at: new Date().toISOString(),
      updated_at: new Date().toISOString(),
    }
    transaction.put(STORE, contact)
  })
}

export interface ContactRow {
  key: number
  values: ContactValues
  /** Given at the first attempt to save, and kept: saving again changes the same record. */
  uuid: string | null
  status: { text: string; kind: 'info' | 'ok' | 'error' } | null
  /** Its values as last saved, as text. */
  saved: string
}

export const newRow = (key: number): ContactRow => ({
  key,
  values: emptyContact(),
  uuid: null,
  status: null,
  saved: '',
})

const asText = (values: ContactValues) => JSON.stringify(values)

/** Whether there is somebody to be saved, or somebody saved before whom the officer has emptied since. */
const isWorthSaving = ({ values, saved }: ContactRow): boolean => isIdentifying(values) || saved !== ''

/** Whether leaving now would lose something. */
export const isUnsaved = (row: ContactRow): boolean => isWorthSaving(row) && asText(row.values) !== row.saved

const SKIPPED = { text: 'Skipped — no identifying detail.', kind: 'info' } as const

export interface SaveResult {
  saved: number
  failed: number
}

/** Saves one row after another; each says for itself what became of it. */
export async function saveTracedContacts(
  rows: readonly ContactRow[],
  caseLink: string | null,
): Promise<SaveResult> {
  const result = { saved: 0, failed: 0 }
  for (const row of rows) {
    if (!isWorthSaving(row)) {
      row.status = SKIPPED
      continue
    }
    row.uuid ??= newUuid()
    const text = asText(row.values)
    try {
      await storeContact(row.uuid, row.values, caseLink)
      row.saved = text
      // Nobody looks for a contact who was emptied.
      row.status = isIdentifying(row.values) ? { text: 'Saved — queued for DRRT flag.', kind: 'ok' } : SKIPPED
      result.saved += 1
    } catch (error) {
      console.warn('[CT] saveTracedContacts', messageOf(error))
      row.status = { text: 'Could not save locally — will retry.', kind: 'error' }
      result.failed += 1
    }
  }
  return result
}

/** The districts that the server knows now; null when it can't be asked. */
export async function loadDistricts(): Promise<GeoTreeNode[] | null> {
  if (!isOnline()) return null
  const answer = await requestJson('/geo/districts', { timeoutMs: REFERENCE_TIMEOUT_MS })
  const districts = listedIn<GeoTreeNode>(answer)?.items
  return districts?.map(({ id, name }) => ({ id: Number(id), name })) ?? null
}

/**
 * The case that the page address names. One from elsewhere may hold the server's number of it, which can be another
 * case's by the time that the contacts are sent: the case's own name is taken while the number is fresh.
 */
export async function caseNamed(link: string): Promise<string> {
  if (!/^\d+$/.test(link)) return link
  const answer = await requestJson<{ client_uuid?: string }>(`/secondary-screenings/${link}`, {
    timeoutMs: REFERENCE_TIMEOUT_MS,
  })
  const uuid = answer.ok && answer.body?.data?.client_uuid
  return uuid && (await dbGet(STORES.SECONDARY_SCREENINGS, uuid)) ? uuid : link
}

/** The case that the page address names, short enough for a line. */
export const shortLink = (link: string): string => (link.length > 12 ? `${link.slice(0, 8)}…` : link)
