/*
 * Checks the codes that a case goes out with, first through the normalisers by themselves and then
 * through the whole payload. The payload takes the case from its argument but its lists from the
 * database, so a test that wants a list filled has to store its rows first.
 */
import { expect, it, vi } from 'vitest'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbPut } from '@/db/operations'
import type { CaseTravelCountry, SecondaryCase } from '@/db/recordTypes'
import { buildCaseSyncPayload } from './caseBody'
import {
  normaliseDisposition,
  normaliseRiskLevel,
  normaliseSyndrome,
  normaliseTriageCategory,
} from './caseCodes'

// Today's codes come back unchanged. What is not recognised differs by field: a disposition
// becomes OTHER, a triage category null.
it.each([
  [normaliseSyndrome, 'diarrhoeal disease', 'ACUTE_WATERY_DIARRHOEA'],
  [normaliseSyndrome, 'MENINGITIS', 'MENINGITIS_ENCEPHALITIS'],
  [normaliseSyndrome, 'ACUTE_FLACCID_PARALYSIS', 'ACUTE_FLACCID_PARALYSIS'],
  [normaliseSyndrome, '', null],
  [normaliseDisposition, 'refused-entry', 'RETURN_TO_ORIGIN'],
  [normaliseDisposition, 'REFERRED_DRRT', 'REFERRED_DRRT'],
  [normaliseDisposition, 'something else', 'OTHER'],
  [normaliseRiskLevel, 'moderate', 'MEDIUM'],
  [normaliseTriageCategory, 'NON_URGENT', 'NON_URGENT'],
  [normaliseTriageCategory, 'green', null],
])('%o maps %o to %o', (normalise, value, code) => {
  expect(normalise(value)).toBe(code)
})

// Syndrome and disposition are translated under each of the three settings, so even "stored" does
// not send them as they are.
it.each(['checked', 'mapped', 'stored'] as const)(
  'says the same of a case that goes out "%s"',
  async (codes) => {
    const record = makeRecordEnvelope(null, {
      syndrome_classification: 'VHF',
      final_disposition: 'DENIED_BOARDING',
    }) as unknown as SecondaryCase
    expect(await buildCaseSyncPayload(record, { userId: 7, codes })).toMatchObject({
      syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
      final_disposition: 'RETURN_TO_ORIGIN',
    })
  },
)

it('treats doubtful codes as the uploader asks', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const record = makeRecordEnvelope(null, {
    case_status: 'PAUSED',
    traveler_gender: 'female ',
    risk_level: 'SEVERE',
    temperature_value: 0,
    record_version: 3,
  }) as unknown as SecondaryCase
  // The row is found through the case's client_uuid; the case itself need not be stored.
  await dbPut('secondary_travel_countries', {
    client_uuid: 'row',
    secondary_screening_id: record.client_uuid,
    country_code: 'QT',
    travel_role: 'VISITED',
  } as CaseTravelCountry)

  const checked = await buildCaseSyncPayload(record, { userId: 7, codes: 'checked' })
  // A refused status stays in the object as undefined and disappears only when written as JSON,
  // hence the round trip.
  expect(JSON.parse(JSON.stringify(checked))).not.toHaveProperty('case_status')
  expect(checked).toMatchObject({ user_id: 7, traveler_gender: 'FEMALE', risk_level: null, vax_polio: null })
  // The two are the status and the risk level; the gender is merely tidied. Counted before the
  // next payload is built, which could add to them.
  expect(warn).toHaveBeenCalledTimes(2)

  // The temperature 0 must survive as a measured value, and the empty symptoms go out because the
  // case is not marked as partial.
  expect(await buildCaseSyncPayload(record, { userId: 7, codes: 'mapped' })).toMatchObject({
    record_version: 3,
    case_status: 'IN_PROGRESS',
    risk_level: 'MEDIUM',
    vax_polio: 'UNKNOWN',
    temperature_value: 0,
    symptoms: [],
    travel_countries: [
      { country_code: 'QT', travel_role: 'VISITED', arrival_date: null, departure_date: null },
    ],
  })
})
