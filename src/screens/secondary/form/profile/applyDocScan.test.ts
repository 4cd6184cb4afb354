import { beforeEach, describe, expect, it, vi } from 'vitest'
import { parseTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import { emptyCaseForm, type CaseFormState } from '../caseFormState'
import { applyDocScanResult } from './applyDocScan'

const PASSPORT = 'P<FRAERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<\nL898902C36FRA7408122F1204159ZE184226B<<<<<10'

let state: CaseFormState
const scan = (text: string, changes = {}, isReplacing = false) =>
  applyDocScanResult(state, {
    kind: 'passport',
    doc: { ...parseTravelDocument(text)!, ...changes },
    isReplacing,
  })

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 20) })
  state = emptyCaseForm()
  return () => vi.useRealTimers()
})

describe('a scanned passport', () => {
  it('fills what is empty and leaves what the officer entered', () => {
    state.profile.traveler_full_name = 'A. Eriksson'
    state.profile.traveler_age_years = 50
    expect(scan(PASSPORT)).toBe(true)
    expect(state.profile).toMatchObject({
      traveler_full_name: 'A. Eriksson',
      traveler_gender: 'FEMALE',
      traveler_nationality_country_code: 'FR',
      travel_document_number: 'L898902C3',
      travel_document_type: 'PASSPORT',
      traveler_age_years: 50,
      traveler_dob: '1974-08-12',
      _birth_year: 1974,
      journey_start_country_code: 'FR',
    })
    expect(scan(PASSPORT)).toBe(false)
  })

  it('that takes the place of another leaves nothing of its holder behind', () => {
    scan(PASSPORT)
    state.profile.phone_number = '0700'
    scan(PASSPORT, { name: 'Jo Doe', sex: '', dob_iso: '2025-10-10', nationality_iso3: 'KEN' }, true)
    expect(state.profile).toMatchObject({
      traveler_full_name: 'Jo Doe',
      journey_start_country_code: 'KE',
      traveler_gender: '',
      traveler_dob: '2025-10-10',
      _age_months: 5,
      phone_number: '0700',
    })
  })

  it("does not take a citizen's journey to have begun at home", () => {
    scan(PASSPORT, { nationality_iso3: 'QLI' })
    expect(state.profile.traveler_nationality_country_code).toBe('QL')
    expect(state.profile.journey_start_country_code).toBe('')
  })

  it('asks for the age of an infant in months, unless another age was entered', () => {
    scan(PASSPORT, { dob_iso: '2025-10-10' })
    expect(state).toMatchObject({ infantMode: true, profile: { traveler_age_years: 0, _age_months: 5 } })
    state = emptyCaseForm()
    state.profile.traveler_age_years = 30
    scan(PASSPORT, { dob_iso: '2025-10-10' })
    expect(state.infantMode).toBe(false)
  })

  it.each(['2027-01-01', '1890-01-01', 'soon'])('ignores the date of birth %s', (dob_iso) => {
    scan(PASSPORT, { dob_iso })
    expect(state.profile).toMatchObject({ traveler_dob: null, traveler_age_years: null, _birth_year: null })
  })
})

it('takes only the name from other texts', () => {
  scan('{"name": "Jane Doe", "sex": "F", "passport_no": "X1234567"}')
  expect(state.profile).toEqual({ ...emptyCaseForm().profile, traveler_full_name: 'Jane Doe' })
})

it('reads the flight from a boarding pass', () => {
  applyDocScanResult(state, {
    kind: 'bcbp',
    name: 'Jane Doe',
    origin_country: 'KE',
    first_leg: { carrier: 'kq', flight_number: '101 ' },
  })
  expect(state.profile).toMatchObject({
    journey_start_country_code: 'KE',
    conveyance_type: 'AIR',
    conveyance_identifier: 'KQ101',
  })
})
