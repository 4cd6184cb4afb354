/*
 * Keeps one tree of districts, authorities and villages in a page-wide global and answers lookups
 * by district from two maps built from it. installGeoTree puts the stored tree or an empty one in
 * place and hands refreshGeoTree to whenOnlineAgain. A refresh asks the server for its signature
 * and downloads the tree unless that matches the held one. A download replaces the global, the
 * stored copy and the maps, and only then emits an event.
 */
import { requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import { whenOnlineAgain } from '../whenOnlineAgain'

export interface GeoTreeNode {
  id: number
  name: string
}

export interface GeoTreeChild extends GeoTreeNode {
  district_id: number
}

export interface GeoTree {
  districts: GeoTreeNode[]
  traditional_authorities: GeoTreeChild[]
  villages: GeoTreeChild[]
}

declare global {
  /** The tree in force. Replaced as a whole, never changed in place. */
  var GEO_TREE: GeoTree
  /** The server's mark of that tree, null when it gave none. */
  var GEO_TREE_SIGNATURE: string | null
}

const CACHE_KEY = 'geo_tree_cache_v1'
const EMPTY_TREE: GeoTree = Object.freeze({ districts: [], traditional_authorities: [], villages: [] })

type ByDistrict = Map<number, GeoTreeChild[]>

/**
 * The tree object both maps were built from. It is compared by identity, so a replaced tree leads
 * to a rebuild at the next lookup, while a change inside the same object would go unnoticed.
 */
let indexedTree: GeoTree | null = null
let authorities: ByDistrict = new Map()
let villages: ByDistrict = new Map()
let refreshing = false

const heldTree = (): GeoTree => globalThis.GEO_TREE ?? EMPTY_TREE

function isUsableTree(value: unknown): value is GeoTree {
  const tree = value as Partial<GeoTree> | null | undefined
  // An answer without districts is turned down, so it can't displace a filled tree. The entries
  // themselves aren't checked.
  return (
    Array.isArray(tree?.districts) &&
    tree.districts.length > 0 &&
    Array.isArray(tree.traditional_authorities) &&
    Array.isArray(tree.villages)
  )
}

function groupByDistrict(nodes: GeoTreeChild[]): ByDistrict {
  const groups: ByDistrict = new Map()
  for (const node of nodes) {
    const group = groups.get(node.district_id)
    if (group) group.push(node)
    else groups.set(node.district_id, [node])
  }
  return groups
}

function rebuildGeoIndexes(): void {
  const tree = heldTree()
  authorities = groupByDistrict(tree.traditional_authorities)
  villages = groupByDistrict(tree.villages)
  indexedTree = tree
}

type DistrictId = number | string | null | undefined

/**
 * The map comes through a function because a rebuild assigns new maps to the module variables;
 * passed directly, it would be the one from before the rebuild.
 */
function inDistrict(district: DistrictId, index: () => ByDistrict): GeoTreeChild[] {
  if (!district) return []
  if (heldTree() !== indexedTree) rebuildGeoIndexes()
  // The keys are numbers, so '12' from a form field has to become 12 to be found.
  return index().get(Number(district)) ?? []
}

/** The tree's own list: copy what you keep. */
export const getDistricts = (): GeoTreeNode[] => heldTree().districts

export const getTraditionalAuthorities = (district: DistrictId): GeoTreeChild[] =>
  inDistrict(district, () => authorities)

export const getVillages = (district: DistrictId): GeoTreeChild[] => inDistrict(district, () => villages)

/**
 * A numeric mark such as 42 becomes '42', so it equals the stored text.
 */
const signatureOf = (value: unknown): string | null => (value ? String(value) : null)

async function isCurrent(): Promise<boolean> {
  // Without a mark or districts there is nothing to compare, so the download follows without a
  // version request.
  if (!globalThis.GEO_TREE_SIGNATURE || !getDistricts().length) return false
  const answer = await requestJson<{ signature?: unknown }>('/geo/tree/version', { credentials: 'omit' })
  // A failed version request counts as out of date, and the download is still tried.
  return answer.ok && signatureOf(answer.body?.data?.signature) === globalThis.GEO_TREE_SIGNATURE
}

async function downloadTree() {
  const answer = await requestJson<GeoTree>('/geo/tree', { credentials: 'omit' })
  const data = answer.body?.data
  if (!answer.ok || !isUsableTree(data)) return
  const signature = signatureOf(answer.body?.meta?.signature)
  globalThis.GEO_TREE = data
  globalThis.GEO_TREE_SIGNATURE = signature
  writeJson(CACHE_KEY, { data, signature, fetched_at: Date.now() })
  rebuildGeoIndexes()
  emitPageEvent('geo-tree-updated', { signature, counts: answer.body?.meta?.counts ?? null })
}

/** Downloads the tree when the server holds another one. Whatever fails, the present one stays. */
export async function refreshGeoTree(force = false): Promise<void> {
  if (refreshing) return
  refreshing = true
  try {
    if (!globalThis.SERVER_URL || !isOnline()) return
    if (!force && (await isCurrent())) return
    await downloadTree()
  } finally {
    // Runs after the early returns and after a throw too; otherwise one failure would block later
    // refreshes.
    refreshing = false
  }
}

/** Sets `GEO_TREE` at once, from the last stored tree or empty, and keeps it fresh from now on. */
export function installGeoTree(): void {
  const stored = readJson<{ data?: unknown; signature?: unknown } | null>(CACHE_KEY)
  const usable = isUsableTree(stored?.data)
  globalThis.GEO_TREE = usable ? (stored!.data as GeoTree) : EMPTY_TREE
  globalThis.GEO_TREE_SIGNATURE = usable ? signatureOf(stored!.signature) : null
  whenOnlineAgain(refreshGeoTree)
}
