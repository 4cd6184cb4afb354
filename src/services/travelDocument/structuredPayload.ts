/*
 * Reads a holder from JSON, a URL's query or key-value text. Each reader turns its input into a
 * lookup by name, and read fills the fields through a table of accepted names for that format.
 * parseStructuredPayload tries the three in turn and keeps the first result that has a name.
 * Malformed input gives null or an empty reading, not an exception.
 */
import type { IdentityReading } from './document'
import { fullName, normaliseSex, tidyName } from './identity'

type Field = Exclude<keyof IdentityReading, 'format' | 'doubts'>
type Names = Record<Field, readonly string[]>
type Lookup = (name: string) => unknown

/**
 * The order within a list is the priority: the first name with text that is not blank wins.
 */
const JSON_MEMBERS: Names = {
  name: ['full_name', 'name', 'traveler_name'],
  surname: ['surname', 'family_name', 'last_name'],
  given: ['given_name', 'given_names', 'first_name'],
  sex: ['sex', 'gender'],
  dob_iso: ['dob', 'date_of_birth', 'birth_date'],
  nationality_iso3: ['nationality', 'nationality_iso3'],
  passport_no: ['passport', 'passport_no', 'document_number'],
  expiry_iso: ['expiry', 'expiration_date'],
}
const URL_PARAMETERS: Names = {
  name: ['name', 'full_name', 'traveler', 'n'],
  surname: ['surname', 'family_name'],
  given: ['given_name', 'first_name'],
  sex: ['sex', 'gender'],
  dob_iso: ['dob', 'date_of_birth'],
  nationality_iso3: ['nationality'],
  passport_no: ['passport'],
  expiry_iso: ['expiry'],
}
/**
 * Must be written in small letters with underscores, as readKeyValues turns "Full Name" into
 * full_name before the lookup.
 */
const KEYS: Names = {
  name: ['full_name', 'name', 'traveler', 'traveler_name'],
  surname: ['surname', 'family_name', 'last_name'],
  given: ['given_name', 'first_name'],
  sex: ['sex', 'gender'],
  dob_iso: ['dob', 'date_of_birth'],
  nationality_iso3: ['nationality'],
  passport_no: ['passport', 'passport_no'],
  expiry_iso: ['expiry'],
}

/**
 * Null, booleans and nested objects count as no text.
 */
const textOf = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

const NO_FULL_DATE = { dob_iso: 'Not taken over: no full date' }

function read(format: IdentityReading['format'], names: Names, lookup: Lookup): IdentityReading {
  const first = (wanted: Field) =>
    names[wanted].map((name) => textOf(lookup(name))).find((text) => text.trim()) ?? ''
  const dob_iso = first('dob_iso')
  // A date is passed on as it came; one that does not start like 1990-01-02 gets a doubt, a
  // missing one does not.
  return {
    format,
    name: tidyName(first('name')),
    surname: tidyName(first('surname')),
    given: tidyName(first('given')),
    sex: normaliseSex(first('sex')),
    dob_iso,
    nationality_iso3: first('nationality_iso3').trim().toUpperCase(),
    passport_no: first('passport_no').trim().toUpperCase(),
    expiry_iso: first('expiry_iso'),
    ...(dob_iso && !/^\s*\d{4}-\d\d-\d\d/.test(dob_iso) && { doubts: NO_FULL_DATE }),
  }
}

function membersOf(text: string): Map<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    // Arrays, numbers and null are valid JSON but have no members to look up. A map finds only the
    // object's own members, not inherited ones.
    return value && typeof value === 'object' && !Array.isArray(value) ? new Map(Object.entries(value)) : null
  } catch {
    return null
  }
}

function readJson(text: string): IdentityReading | null {
  const members = membersOf(text)
  if (!members) return null
  // Looks at the first value that is not empty, zero or false. If that is no string, as in
  // "passport": 123, readJson gives up on the whole payload.
  const holdsText = (wanted: Field) => {
    const value = JSON_MEMBERS[wanted].map((name) => members.get(name)).find(Boolean)
    return value === undefined || typeof value === 'string'
  }
  if (!holdsText('nationality_iso3') || !holdsText('passport_no')) return null
  const reading = read('JSON', JSON_MEMBERS, (name) => members.get(name))
  // Only JSON gets a name joined from its parts; URLs and key-value text must carry a full one.
  return { ...reading, name: reading.name || fullName(reading.given, reading.surname) }
}

function readUrl(text: string): IdentityReading | null {
  try {
    const { searchParams } = new URL(text)
    return read('URL', URL_PARAMETERS, (name) => searchParams.get(name))
  } catch {
    return null
  }
}

/**
 * A key cannot contain ":" or "=", so the first of them splits and the value may hold more.
 */
const ITEM = /^([a-z_][a-z\d_ ]*)[:=](.+)$/i

/** "Full Name : Jane Doe; sex=F". A map, since the keys are the outside's own words. */
function readKeyValues(text: string): IdentityReading | null {
  const items = new Map<string, string>()
  for (const item of text.split(/[|;\n]/)) {
    const [, key, value] = ITEM.exec(item.trim()) ?? []
    // The key is trimmed before its blanks become underscores, otherwise "Full Name :" would end
    // up as full_name_. A repeated key overwrites the earlier value.
    if (key && value) items.set(key.trim().toLowerCase().replace(/ +/g, '_'), value.trim())
  }
  return read('KV', KEYS, (name) => items.get(name))
}

/** What a QR code may carry: a JSON object, a URL with a query, or key-value text. */
export function parseStructuredPayload(text: string): IdentityReading | null {
  const payload = text.trim()
  for (const reader of [readJson, readUrl, readKeyValues]) {
    const reading = reader(payload)
    // Going on without a name is needed, since key-value text can pass for a URL that has no
    // parameters.
    if (reading?.name) return reading
  }
  return null
}
