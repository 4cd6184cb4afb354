import { onPageEvent } from '@/core/pageEvents'
import type { PoeRecord } from './bundle'

type PoeNameMap = Map<string, string>

let names: PoeNameMap | null = null

/** Display names by code, id and name, all in capitals. */
export function buildPoeNameMap(): PoeNameMap {
  const map: PoeNameMap = new Map()
  const poes: unknown = globalThis.POE_MAIN?.poes
  for (const poe of Array.isArray(poes) ? (poes as (PoeRecord | null)[]) : []) {
    if (poe === null || typeof poe !== 'object') break
    const { poe_code: code, id, poe_name: name } = poe
    const shown = name || code || id
    if (!shown) continue
    for (const key of [code, id, name]) if (key) map.set(String(key).toUpperCase(), String(shown))
  }
  return map
}

/** The name of a point of entry known by its code, id or name; anything else comes back as it is. */
export function poeDisplayName(poe: string | number | null | undefined): string {
  if (poe == null || poe === '') return '—'
  if (!names?.size) names = buildPoeNameMap()
  const text = String(poe)
  return names.get(text.toUpperCase()) ?? text
}

/** Called by the start-up before the bundle is installed, so that no replacement is missed. */
export function followPoeNames(): void {
  onPageEvent('poe-main-updated', () => {
    names = buildPoeNameMap()
  })
}
