// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { onPageEvent } from '@/core/pageEvents'
import { readJson } from '@/core/storage'
import {
  getDistricts,
  getTraditionalAuthorities,
  getVillages,
  installGeoTree,
  refreshGeoTree,
  type GeoTree,
} from './geoTree'

/**
 * Zendrik stands before Adravel, so a lookup that sorted by name would fail the order test below.
 */
const TREE: GeoTree = {
  districts: [
    { id: 12, name: 'Ambrel' },
    { id: 3, name: 'Korvath' },
  ],
  traditional_authorities: [
    { id: 1, name: 'Zendrik', district_id: 12 },
    { id: 2, name: 'Adravel', district_id: 12 },
  ],
  villages: [{ id: 1, name: 'Millbridge', district_id: 3 }],
}

/**
 * Replies by path behind /api, looked up at each request, so a test can change the server's answer
 * between two refreshes.
 */
let answers: Record<string, unknown>
/**
 * Lists the requested paths in the order of the calls, without the server's address.
 */
const asked = () => vi.mocked(fetch).mock.calls.map(([address]) => String(address).replace(/.*\/api/, ''))
const announced = vi.fn()
// Registered once for all tests; only the recorded calls are cleared between them.
onPageEvent('geo-tree-updated', announced)

beforeEach(() => {
  localStorage.clear()
  announced.mockClear()
  answers = {
    '/geo/tree': { data: TREE, meta: { signature: 'one', counts: { districts: 2 } } },
    '/geo/tree/version': { data: { signature: 'one' } },
  }
  // A new mock for each test, so the list of requests starts empty.
  vi.stubGlobal(
    'fetch',
    vi.fn(async (address: string) => Response.json(answers[address.replace(/.*\/api/, '')])),
  )
  globalThis.SERVER_URL = 'https://server.test/api'
  // Tree and signature live on the global object and would carry over from one test to the next.
  globalThis.GEO_TREE = { districts: [], traditional_authorities: [], villages: [] }
  globalThis.GEO_TREE_SIGNATURE = null
})

it('downloads the tree once and asks only for its signature from then on', async () => {
  await refreshGeoTree()
  await refreshGeoTree()
  // The second refresh finds the signature unchanged and leaves the tree alone. The event
  // accordingly fires once, with the meta part of the tree's reply.
  expect(asked()).toEqual(['/geo/tree', '/geo/tree/version'])
  expect(announced).toHaveBeenCalledExactlyOnceWith({ signature: 'one', counts: { districts: 2 } })

  // Differs from the stored signature, so the version request is followed by a download of the
  // tree.
  answers['/geo/tree/version'] = { data: { signature: 'two' } }
  await refreshGeoTree()
  expect(asked().slice(2)).toEqual(['/geo/tree/version', '/geo/tree'])
})

it('lists the places of a district in the order of the tree, also right after the tree was replaced', async () => {
  await refreshGeoTree()
  // The id is given as text here although the tree holds numbers; both forms must find the
  // district.
  expect(getTraditionalAuthorities('12').map(({ name }) => name)).toEqual(['Zendrik', 'Adravel'])
  expect(getVillages(3)).toHaveLength(1)
  expect([null, '', 0, 99].flatMap((id) => getVillages(id))).toEqual([])

  // District 3 has just been looked up, so an answer remembered from the former tree would still
  // list Millbridge.
  globalThis.GEO_TREE = { ...TREE, villages: [] }
  expect(getVillages(3)).toEqual([])
})

it('ignores a tree without districts and sends nothing while a refresh runs', async () => {
  answers['/geo/tree'] = { data: { ...TREE, districts: [] } }
  // Both calls start before either has finished, yet one request is expected. The tree without
  // districts is neither installed, stored nor announced.
  await Promise.all([refreshGeoTree(), refreshGeoTree()])
  expect(asked()).toEqual(['/geo/tree'])
  expect(getDistricts()).toEqual([])
  expect(readJson('geo_tree_cache_v1')).toBeNull()
  expect(announced).not.toHaveBeenCalled()
})

it('starts from the stored tree', async () => {
  await refreshGeoTree()
  // Empties only the tree in memory; the stored copy remains. Installation is not awaited, so the
  // districts have to be there as soon as it returns.
  globalThis.GEO_TREE = { districts: [], traditional_authorities: [], villages: [] }
  installGeoTree()
  expect(getDistricts()).toEqual(TREE.districts)
  expect(globalThis.GEO_TREE_SIGNATURE).toBe('one')
})
