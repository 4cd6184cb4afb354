import { shallowReadonly, shallowRef, type ShallowRef } from 'vue'
import { onPageEvent } from '@/core/pageEvents'
import type { GeoTree } from '@/services/geoTree/geoTree'
import type { PoeBundle } from '@/services/poe/bundle'

/* Reference data for templates: whoever reads it while rendering is drawn again when a newer one arrives. */

const bundle = shallowRef<PoeBundle>()
const tree = shallowRef<GeoTree>()

const readBundle = () => void (bundle.value = globalThis.POE_MAIN)
const readTree = () => void (tree.value = globalThis.GEO_TREE)
onPageEvent('poe-main-updated', readBundle)
onPageEvent('geo-tree-updated', readTree)

export function usePoeBundle(): Readonly<ShallowRef<PoeBundle | undefined>> {
  readBundle()
  return shallowReadonly(bundle)
}

export function useGeoTree(): Readonly<ShallowRef<GeoTree | undefined>> {
  readTree()
  return shallowReadonly(tree)
}
