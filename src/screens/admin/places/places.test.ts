// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { PoeBundle, PoeRecord } from '@/services/poe/bundle'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { createGeoAdmin } from './geoAdmin'
import { blankGeoForm, buildGeoPayload, validateGeoForm } from './geoForms'
import { countPoes, countryPoes, filterPoes, firstOf, groupPoes, NO_FILTER } from './poeList'
import { poeTypeLabel, transportModeLabel } from './poeWords'

const poe = (fields: Partial<PoeRecord>) => ({ country: 'QL', ...fields }) as PoeRecord
const POES = [
  poe({ id: 1, poe_name: 'Hill Gate', admin_level_1: 'North', transport_mode: 'land', is_major_entry: true }),
  poe({ id: 2, poe_name: 'Bay', province: 'East', transport_mode: 'sea', border_country: 'Dornesa' }),
  poe({
    id: 3,
    poe_name: 'Field',
    admin_level_1: 'North',
    admin_level_1_type: 'PHEOC',
    transport_mode: 'air',
  }),
  poe({ id: 4, poe_name: 'Nowhere', transport_mode: 'land' }),
]

describe('the list of points of entry', () => {
  it('holds those of the bundle’s own country', () => {
    expect(countryPoes(BUILTIN_POE_BUNDLE)).toHaveLength(36)
    const elsewhere = { ...BUILTIN_POE_BUNDLE, metadata: { countries: ['QT'] } } as PoeBundle
    expect(countryPoes(elsewhere)).toEqual([])
  })

  it.each([
    ['a mode', { mode: 'land' }, [1, 4]],
    ['a flag', { flag: 'major' as const }, [1]],
    ['a search in any case, also for the country behind the border', { search: ' dornESA ' }, [2]],
    ['all together', { mode: 'land', flag: 'major' as const, search: 'bay' }, []],
  ])('is narrowed by %s', (_, filter, ids) => {
    expect(filterPoes(POES, { ...NO_FILTER, ...filter }).map(({ id }) => id)).toEqual(ids)
  })

  it('stands by region, as far as it is read; other modes count in the total only', () => {
    const groups = groupPoes(POES)
    expect(groups.map(({ name, isPheoc, poes }) => [name, isPheoc, poes.length])).toEqual([
      ['East', false, 1],
      ['North', false, 2],
      ['Unknown', false, 1],
    ])
    expect(firstOf(groups, 2).map(({ name, poes, total }) => [name, poes.length, total])).toEqual([
      ['East', 1, 1],
      ['North', 1, 2],
    ])
    expect(countPoes(POES)).toMatchObject({ total: 4, land: 2, air: 1, water: 0 })
  })

  it('names types and modes that it does not know', () => {
    expect(['land_border', 'rail', 'dry_port', '', undefined].map(poeTypeLabel)).toEqual([
      'Land Border Post',
      'Rail',
      'Dry Port',
      'Border Post',
      'Border Post',
    ])
    expect(['water', 'rail', null].map(transportModeLabel)).toEqual(['Water', 'Rail', 'Land'])
  })
})

describe('the forms', () => {
  const districts = [{ id: 7, name: 'Orvane', province_id: 2 }]

  it.each([
    ['poe', {}, { name: 'Required', province_id: 'Required', district_id: 'Required' }],
    ['poe', { name: ' A ', province_id: 2, district_id: 7 }, { name: 'At least 2 characters' }],
    [
      'poe',
      { name: 'Gate', province_id: 1, district_id: 7 },
      { district_id: 'District does not belong to the selected PHEOC.' },
    ],
    ['poe', { name: 'Gate', province_id: 1, district_id: 99 }, {}],
    ['hospital', { name: 'Ab', province_id: 2 }, { name: 'At least 3 characters' }],
    ['district', { name: 'Ab', province_id: 2 }, {}],
  ] as const)('ask of a %s %o', (entity, fields, faults) => {
    expect(validateGeoForm(entity, { ...blankGeoForm(), ...fields }, districts)).toEqual(faults)
  })

  it('send nothing in place of what was left blank', () => {
    const form = { ...blankGeoForm(), name: ' Gate ', province_id: 2, district_id: 7, border_country: ' ' }
    expect(Object.entries(buildGeoPayload('poe', form)).slice(0, 6)).toEqual([
      ['poe_name', 'Gate'],
      ['poe_type', 'land_border'],
      ['province_id', 2],
      ['district_id', 7],
      ['border_country', null],
      ['critical_details', null],
    ])
    expect(buildGeoPayload('hospital', { ...blankGeoForm(), name: 'Care' })).toMatchObject({
      hospital_type: 'GENERAL',
      district_id: null,
    })
  })
})

describe('a change', () => {
  const toast = vi.fn()
  const admin = createGeoAdmin(toast)
  const form = { ...blankGeoForm(), name: 'Gate', province_id: 2, district_id: 7 }
  const answerWith = (body: string | null, init: ResponseInit = {}) =>
    vi.stubGlobal(
      'fetch',
      vi.fn(async () => new Response(body, init)),
    )

  beforeEach(() => {
    toast.mockClear()
    globalThis.SERVER_URL = 'https://server.test/api'
    globalThis.POE_MAIN = BUILTIN_POE_BUNDLE
    sessionStorage.clear()
    sessionStorage.setItem('AUTH_DATA', '{"id":5,"role_key":"NATIONAL_ADMIN"}')
  })

  it.each([
    ['an empty answer', null, { status: 200 }, 'Added POE.'],
    ['a refusal', '{"message":"Taken."}', { status: 409 }, 'Save failed — Taken.'],
    ['a refusal without words', '', { status: 500 }, 'Save failed — HTTP 500'],
    ['a refusal that calls itself fine', '{"success":false,"message":"No."}', {}, 'Save failed — No.'],
    [
      'a log-in page in between',
      '<html>',
      { headers: { 'Content-Type': 'text/html' } },
      'Save failed — Unreadable answer (HTTP 200)',
    ],
  ])('ends with %s in the right word', async (_, body, init, text) => {
    answerWith(body, init)
    const saved = await admin.saveGeoEntity('poe', form, null)
    expect(toast.mock.lastCall![0]).toBe(text)
    expect(saved === null).toBe(text.startsWith('Save failed'))
  })

  it('goes out in the administrator’s name', async () => {
    answerWith('{"data":[{"id":12}]}')
    await admin.saveGeoEntity('poe', form, { id: 12 })
    await admin.deleteGeoEntity({ id: 12 })
    const [, saved, deleted] = vi.mocked(fetch).mock.calls
    expect(saved![0]).toBe('https://server.test/api/geo/poes/12')
    expect(saved![1]).toMatchObject({ method: 'PATCH', credentials: 'omit' })
    expect(String(saved![1]!.body)).toMatch(/^{"user_id":5,"poe_name":"Gate"/)
    expect(deleted![0]).toBe('https://server.test/api/geo/poes/12?user_id=5')
  })
})
