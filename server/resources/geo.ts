/*
 * Serves the regions, districts, hospitals and points of entry, and lets a national administrator
 * add or change some of them. Reads come from the geography tables, except for the two kinds of
 * place below a district, which come from a JSON file. Each write passes forAdministrator, then
 * the checks on names and places, and is stored last. Points of entry are marked as deleted rather
 * than removed, and the lists leave the marked ones out.
 */
import type { Context } from 'hono'
import { createHash } from 'node:crypto'
import { isNationalAdmin } from '@/access/roles'
import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { text, type Body } from '../domain/fields'
import { geographyOf, isPoeType, type PointOfEntry } from '../domain/geography'
import type { Resource } from '../resource'
import type { Row, Table } from '../store/table'
import { now } from '../times'
import places from './geo.data.json'

type Faults = Record<string, string[]>
type Handler = (c: Context, body: Body) => Response

/**
 * Numbers come from positions in the data file: if the first place has two villages and the second
 * one, their ids are 1, 2, 3 and their district_ids 1, 1, 2. Inserting or reordering entries there
 * therefore renumbers what follows.
 */
const inDistricts = (kind: 'traditional_authorities' | 'villages') =>
  places
    .flatMap((place, index) => place[kind].map((name) => ({ name, district_id: index + 1 })))
    .map((place, index) => ({ id: index + 1, ...place }))
const BELOW_DISTRICTS = {
  traditional_authorities: inDistricts('traditional_authorities'),
  villages: inDistricts('villages'),
}

const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()
/**
 * Blank text becomes null, so that "!name" and "??" treat it like a missing value.
 */
const trimmed = (value: unknown) => text(value)?.trim() || null

export const geo: Resource = (api, { database }) => {
  const { provinces, districts, hospitals, poes } = geographyOf(database)

  // Built anew for each request, so a district added or switched off shows at once; the lists
  // below the districts are fixed when the module loads.
  const tree = () => ({
    districts: [...districts.all()]
      .filter(({ is_active }) => is_active)
      .map(({ id, name }) => ({ id, name })),
    ...BELOW_DISTRICTS,
  })
  // The hash is taken over the JSON text, so a change in the order of rows or keys changes it as
  // much as a change of content.
  const signatureOf = (held: object) =>
    createHash('sha256').update(JSON.stringify(held)).digest('hex').slice(0, 16)

  // Both routes sign the same tree, so a device can compare this short answer with the signature
  // it got in the meta of the full one.
  api.get('/geo/tree/version', (c) => accepted(c, { signature: signatureOf(tree()) }))
  api.get('/geo/tree', (c) => {
    const held = tree()
    const counts = Object.fromEntries(Object.entries(held).map(([kind, list]) => [kind, list.length]))
    return accepted(c, held, 'OK', { meta: { signature: signatureOf(held), counts } })
  })

  /** Of one country, or all. */
  const listOf =
    <T extends Row & { country_code: string }>(table: Table<T>, isListed: (row: T) => boolean) =>
    (c: Context) => {
      const country = c.req.query('country')
      // Without a country in the query, every row passes this filter.
      const rows = [...table.all()].filter((row) => !country || row.country_code === country)
      return accepted(c, rows.filter(isListed))
    }
  const isActive = (row: { is_active: boolean }) => row.is_active
  api.get('/geo/provinces', listOf(provinces, isActive))
  api.get('/geo/districts', listOf(districts, isActive))
  api.get('/geo/hospitals', listOf(hospitals, isActive))
  api.get(
    '/geo/poes',
    listOf(poes, (poe) => !poe.deleted_at),
  )

  // Reads the body once and hands it on to the handler. The user id is taken from the body first
  // and from the query when the body has none.
  const forAdministrator = (handle: Handler) => async (c: Context) => {
    const body = await bodyOf(c)
    const account = accountsOf(database).get(Number(body.user_id ?? c.req.query('user_id')))
    return account?.is_active && isNationalAdmin(account)
      ? handle(c, body)
      : refused(c, 403, 'Only a national administrator may change the geography.')
  }

  /** What is wrong with a place's own region and district. */
  function placeFaults(body: Body, needsDistrict: boolean): Faults {
    const province = provinces.get(Number(body.province_id))
    const district = districts.get(Number(body.district_id))
    // A known district must lie in the given region. An unknown one is a fault if a district is
    // needed or if some id was sent, so a hospital may leave district_id out but may not send one
    // that does not exist.
    const isWrong = district
      ? district.province_id !== province?.id
      : needsDistrict || Boolean(body.district_id)
    // Spreading false adds no key, so an empty object means that nothing is wrong; callers count
    // the keys.
    return {
      ...(!province && { province_id: ['There is no such region.'] }),
      ...(isWrong && { district_id: ['There is no such district in this region.'] }),
    }
  }
  // Throws for an unknown region, so call it only after placeFaults has found none at fault.
  const countryOf = (body: Body) => provinces.get(Number(body.province_id))!.country_code

  api.post(
    '/geo/districts',
    forAdministrator((c, body) => {
      const name = trimmed(body.name)
      // Only the region is passed on, so a district_id in the body has no say here.
      const faults = placeFaults({ province_id: body.province_id }, false)
      if (!name) return invalid(c, { name: ['The name is missing.'], ...faults })
      if (Object.keys(faults).length) return invalid(c, faults)
      // Compared with the districts of every region and country, switched off or not, unlike
      // hospital names, which must differ only within their region.
      if ([...districts.all()].some((district) => isSameName(district.name, name)))
        return refused(c, 409, 'There is already a district of this name.')
      // Only a literal false switches the new district off; a missing is_active counts as true.
      const district = {
        id: districts.newId(),
        country_code: countryOf(body),
        name,
        province_id: Number(body.province_id),
        is_active: body.is_active !== false,
      }
      database.write(districts.change(district))
      return accepted(c, district, 'District added.')
    }),
  )

  api.post(
    '/geo/hospitals',
    forAdministrator((c, body) => {
      const name = trimmed(body.name)
      const faults = placeFaults(body, false)
      if (!name) return invalid(c, { name: ['The name is missing.'], ...faults })
      if (Object.keys(faults).length) return invalid(c, faults)
      const province_id = Number(body.province_id)
      if (hospitals.where('province_id', province_id).some((held) => isSameName(held.name, name)))
        return refused(c, 409, 'There is already a hospital of this name in this region.')
      const hospital = {
        id: hospitals.newId(),
        country_code: countryOf(body),
        name,
        hospital_type: text(body.hospital_type) ?? 'GENERAL',
        province_id,
        district_id: Number(body.district_id) || null,
        phone: trimmed(body.phone),
        address: trimmed(body.address),
        is_national_level: Boolean(body.is_national_level),
        is_active: body.is_active !== false,
      }
      database.write(hospitals.change(hospital))
      return accepted(c, hospital, 'Hospital added.')
    }),
  )

  const heldPoes = () => [...poes.all()].filter((poe) => !poe.deleted_at)
  // A deleted point of entry counts as absent, so changing or deleting it again answers 404.
  const heldPoe = (c: Context) => {
    const poe = poes.get(Number(c.req.param('id')))
    return poe?.deleted_at ? undefined : poe
  }

  /** The next free code of a district, such as "QL-ORVANECI-003". */
  function newCode(country: string, districtId: number): string {
    const place = districts.get(districtId)!.name.replace(/[^a-z]/gi, '')
    // The prefix keeps at most eight letters, so districts whose names begin alike may share one
    // series of numbers.
    const start = `${country}-${place.toUpperCase().slice(0, 8)}-`
    // Codes of deleted ones stay taken: records carry them.
    const taken = [...poes.all()].map(({ poe_code }) => poe_code)
    const numbers = taken.filter((code) => code.startsWith(start)).map((code) => +code.slice(start.length))
    // Goes one past the highest number and leaves gaps alone: 001 and 003 lead to 004. The 0 makes
    // the first code 001, and endings that are not numbers are left out because NaN would spoil
    // the maximum.
    return start + String(Math.max(0, ...numbers.filter(Number.isFinite)) + 1).padStart(3, '0')
  }

  /** Adds a point of entry, or changes the stored one. */
  function savePoe(c: Context, body: Body, stored?: PointOfEntry): Response {
    const poe_name = trimmed(body.poe_name)
    const faults = {
      ...(!poe_name && { poe_name: ['The name is missing.'] }),
      ...(!isPoeType(body.poe_type) && { poe_type: ['There is no such type.'] }),
      ...placeFaults(body, true),
    }
    if (!poe_name || Object.keys(faults).length) return invalid(c, faults)
    const district_id = Number(body.district_id)
    // The stored one is left out, or it would clash with its own name and code when it is changed.
    const others = heldPoes().filter(({ id }) => id !== stored?.id)
    const namesake = others.find(
      (poe) => poe.district_id === district_id && isSameName(poe.poe_name, poe_name),
    )
    if (namesake) {
      const state = namesake.is_active ? '' : ' It is switched off.'
      return refused(c, 409, `There is already a point of entry of this name in this district.${state}`)
    }
    // A code that was sent wins, then the stored one, so a change of district alone does not give
    // a point of entry a new code.
    const poe_code = trimmed(body.poe_code) ?? stored?.poe_code ?? newCode(countryOf(body), district_id)
    if (others.some((poe) => isSameName(poe.poe_code, poe_code)))
      return refused(c, 409, 'Another point of entry has this code.')

    const id = stored?.id ?? poes.newId()
    // The row is built from the body, not merged with the stored one. Apart from the id, the
    // external_id and an unsent code, whatever a change leaves out falls back to null, false or,
    // for is_active, true; a caller has to send the complete form.
    const poe: PointOfEntry = {
      id,
      country_code: countryOf(body),
      external_id: stored?.external_id ?? `${countryOf(body)}-POE-${id}`,
      poe_name,
      poe_code,
      poe_type: String(body.poe_type),
      province_id: Number(body.province_id),
      district_id,
      border_country: trimmed(body.border_country),
      payload: { critical_details: trimmed(body.critical_details), source_url: trimmed(body.source_url) },
      is_major_entry: Boolean(body.is_major_entry),
      is_recommended_osbp: Boolean(body.is_recommended_osbp),
      is_national_level: Boolean(body.is_national_level),
      is_active: body.is_active !== false,
      deleted_at: null,
    }
    database.write(poes.change(poe))
    return accepted(c, poe, 'Point of entry stored.')
  }

  api.post(
    '/geo/poes',
    forAdministrator((c, body) => savePoe(c, body)),
  )
  api.patch(
    '/geo/poes/:id',
    forAdministrator((c, body) => {
      const poe = heldPoe(c)
      return poe ? savePoe(c, body, poe) : refused(c, 404, 'There is no such point of entry.')
    }),
  )
  api.delete(
    '/geo/poes/:id',
    forAdministrator((c) => {
      const poe = heldPoe(c)
      if (!poe) return refused(c, 404, 'There is no such point of entry.')
      // Accounts refer to a point of entry by its code, so deletion waits until none carries it.
      const staff = accountsOf(database).where('poe_code', poe.poe_code).length
      if (staff) return refused(c, 409, `Accounts still belong to this point of entry: ${staff}.`)
      // The row stays in the table, which is how newCode still sees its code as taken.
      database.write(poes.change({ ...poe, deleted_at: now() }))
      return accepted(c, { id: poe.id }, 'Point of entry deleted.')
    }),
  )
}
