import { shallowReactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import { serverBase } from '@/core/deployment'
import { messageOf } from '@/core/errors'
import { listedIn, refusal, requestJson, type ApiResponse, type RequestOptions } from '@/core/http'
import { isFlagSet } from '@/core/text'
import { merge, withArrived } from '@/db/merge'
import { plainCopy } from '@/db/operations'
import { lastSaveOf } from '@/frames/form/lastSave'
import { replacedIn, type Replaced } from '@/frames/form/replaced'
import { t } from '@/i18n/displayLanguage'
import type { PoeRecord } from '@/services/poe/bundle'
import { refetchPoeBundle } from '@/services/poe/poeBundle'
import { bundleCountry } from '@/services/poe/poeGeography'
import type { ToastColour } from '@/ui/toast'
import {
  blankGeoForm,
  buildGeoPayload,
  geoEntityLabel,
  poeFormOf,
  type GeoDistrict,
  type GeoEntity,
  type GeoForm,
  type GeoProvince,
  type ServerPoeRow,
} from './geoForms'

/** A request to the server's geography. What it refuses is thrown, in the words to show. */
async function geoApiRequest<Data>(
  method: RequestOptions['method'],
  path: string,
  body?: Record<string, unknown>,
): Promise<ApiResponse<Data> | null> {
  if (!serverBase()) throw new Error('Server URL not configured')
  const user_id = readSignedInUser().id
  const answer = await requestJson<Data>(path, {
    method,
    credentials: 'omit',
    ...(method === 'DELETE' && { query: { user_id } }),
    ...(body && { body: { ...(user_id && { user_id }), ...body } }),
  })
  if (!answer.failure && !answer.ok) throw new Error(answer.body?.message || `HTTP ${answer.status}`)
  // An empty answer is a success; the log-in page of an airport's Wi-Fi is none.
  const isEmpty = !answer.body && !/html/i.test(answer.header('Content-Type') ?? '')
  const refused = answer.failure || !isEmpty ? refusal(answer) : null
  if (refused) throw new Error(refused)
  return answer.body
}

const lastSave = lastSaveOf()

interface SavedGeoEntity {
  /** What the server calls it, where it says so. */
  external_id?: string | number
  replaced?: Replaced | null
}

/** A table of the country. Without its list an answer is none. */
async function readTable<Row>(table: string): Promise<Row[]> {
  const country = encodeURIComponent(bundleCountry(globalThis.POE_MAIN))
  const body = await geoApiRequest('GET', `/geo/${table}?country=${country}`)
  const listed = listedIn<Row>({ ok: true, body })
  if (!listed) throw new Error(t('The server gave no usable answer.'))
  return listed.items
}

/**
 * Changes to the country's geography. They go straight to the server: without a network they fail and change
 * nothing.
 */
export function createGeoAdmin(toast: (text: string, colour: ToastColour) => unknown) {
  const tables = shallowReactive({
    provinces: [] as GeoProvince[],
    districts: [] as GeoDistrict[],
    hospitals: [] as object[],
    /** Points of entry that the bundle leaves out, and nobody can choose. */
    switchedOff: [] as ServerPoeRow[],
  })

  /** Whether the server has told them. */
  async function loadDirectories(): Promise<boolean> {
    if (!serverBase()) return false
    try {
      const [provinces, districts, hospitals, poes] = await Promise.all([
        readTable<GeoProvince>('provinces'),
        readTable<GeoDistrict>('districts'),
        readTable<object>('hospitals'),
        readTable<ServerPoeRow>('poes'),
      ])
      Object.assign(tables, {
        provinces,
        districts,
        hospitals,
        switchedOff: poes.filter(({ is_active }) => is_active != null && !isFlagSet(is_active)),
      })
      return true
    } catch (error) {
      console.warn('[POEs] loadDirectories', messageOf(error))
      return false
    }
  }

  const ensureDirectories = async () => {
    if (tables.provinces.length && tables.districts.length) return
    const isLoaded = await loadDirectories()
    if (!isLoaded) toast(t('Regions and districts could not be loaded. Try again.'), 'warning')
  }

  /**
   * The same point of entry as the server has it now. After a restore its numbers may be another one's: its code
   * tells, as it was seen, or as this form has sent it without an answer.
   */
  async function latestOf(seen: ServerPoeRow, { poe_code }: GeoForm): Promise<ServerPoeRow> {
    const rows = await readTable<ServerPoeRow>('poes')
    const latest = rows.find((row) =>
      seen.external_id ? String(row.external_id) === String(seen.external_id) : row.id === seen.id,
    )
    if (!latest) throw new Error(t('Somebody has deleted this point of entry meanwhile.'))
    if (![seen.poe_code, poe_code.trim()].includes(latest.poe_code))
      throw new Error(t('This point of entry has another code by now. Open it again.'))
    return latest
  }

  async function findServerPoe(poe: PoeRecord): Promise<ServerPoeRow | undefined> {
    await lastSave.settled()
    const rows = await readTable<ServerPoeRow>('poes')
    const coded = rows.filter(({ poe_code }) => (poe_code ?? '') === (poe.poe_code ?? ''))
    const isNumbered = ({ external_id }: ServerPoeRow) => String(external_id) === String(poe.id)
    const isNamed = ({ poe_name }: ServerPoeRow) => poe_name === poe.poe_name
    const row =
      coded.find(isNumbered) ??
      coded.find(isNamed) ??
      // A colleague may have changed its code. By its number alone it could be another one after a restore.
      rows.find((row) => isNumbered(row) && isNamed(row))
    // The list on this device is out of date.
    if (!row) void takeOver()
    return row
  }

  /** The server's row of a point of entry to be edited, or nothing after saying why. */
  async function rowToEdit(poe: PoeRecord): Promise<ServerPoeRow | undefined> {
    await ensureDirectories()
    try {
      const row = await findServerPoe(poe)
      if (!row) toast('POE record not found in DB.', 'danger')
      return row
    } catch (error) {
      toast(`Load failed — ${messageOf(error)}`, 'danger')
      return undefined
    }
  }

  async function rowToDelete(poe: PoeRecord): Promise<ServerPoeRow | undefined> {
    try {
      const row = await findServerPoe(poe)
      if (!row) toast('POE record not found.', 'danger')
      return row
    } catch (error) {
      toast(messageOf(error), 'danger')
      return undefined
    }
  }

  /** Every device reads the change from the bundle, this one at once. */
  const takeOver = () => Promise.all([loadDirectories(), refetchPoeBundle()])

  async function add(entity: GeoEntity, form: GeoForm): Promise<SavedGeoEntity> {
    const answer = await geoApiRequest<SavedGeoEntity>(
      'POST',
      `/geo/${entity}s`,
      buildGeoPayload(entity, form),
    )
    return { external_id: answer?.data?.external_id }
  }

  /** What a form has sent over which state of its point of entry, until the server has answered. */
  let unheard: { seen: ServerPoeRow; before: GeoForm; sent: GeoForm } | null = null

  /** What was entered since the form was filled, over the point of entry as it is now. */
  async function change(form: GeoForm, seen: ServerPoeRow): Promise<SavedGeoEntity> {
    const latest = await latestOf(seen, form)
    const [filled, now] = [seen, latest].map((row) => ({ ...blankGeoForm(), ...poeFormOf(row) })) as [
      GeoForm,
      GeoForm,
    ]
    // What it has sent itself, without hearing of it, can be taken back.
    const before =
      unheard?.seen === seen ? (withArrived(unheard.before, unheard.sent, now) as GeoForm) : filled
    const typed = plainCopy(form)
    unheard = { seen, before, sent: typed }
    const answer = await geoApiRequest<SavedGeoEntity>(
      'PATCH',
      `/geo/poes/${encodeURIComponent(latest.id)}`,
      buildGeoPayload('poe', merge(before, typed, now)),
    )
    unheard = null
    return { external_id: answer?.data?.external_id, replaced: replacedIn(before, typed, now) }
  }

  /** Adds what the form holds, or changes the point of entry from which it was filled. Null when it failed. */
  async function saveGeoEntity(
    entity: GeoEntity,
    form: GeoForm,
    seen: ServerPoeRow | null,
  ): Promise<SavedGeoEntity | null> {
    try {
      const saved = await lastSave.follow(seen ? change(form, seen) : add(entity, form))
      toast(`${seen ? 'Updated' : 'Added'} ${geoEntityLabel[entity]}.`, 'success')
      return saved
    } catch (error) {
      toast(`Save failed — ${messageOf(error)}`, 'danger')
      // What the server has done all the same, or somebody else before, shows in the list.
      void takeOver()
      return null
    }
  }

  async function deleteGeoEntity({ id }: ServerPoeRow): Promise<boolean> {
    try {
      await geoApiRequest('DELETE', `/geo/poes/${encodeURIComponent(id)}`)
      toast('POE deleted.', 'success')
      return true
    } catch (error) {
      toast(`Delete failed — ${messageOf(error)}`, 'danger')
      return false
    }
  }

  return {
    tables,
    loadDirectories,
    ensureDirectories,
    rowToEdit,
    rowToDelete,
    saveGeoEntity,
    deleteGeoEntity,
    takeOver,
  }
}

export type GeoAdmin = ReturnType<typeof createGeoAdmin>
