import { onPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import type { PoeBundle, PoeRecord } from './bundle'

type PoeNameMap = Map<string, string>

/** Names by code of points of entry that were switched off or deleted: officers and records still carry them. */
const FORMER_KEY = 'poe_former_names_v1'

let names: PoeNameMap | null = null
let formerNames: Record<string, string> | null = null
const readFormer = () => readJson<Record<string, string> | null>(FORMER_KEY) ?? {}

/** Remembers what a newer bundle no longer names. */
export function keepFormerNames(before: PoeBundle | undefined, after: PoeBundle): void {
  const current = new Set(after.poes.map((poe) => poe?.poe_code))
  const gone = (before?.poes ?? []).filter(
    (poe) => poe?.poe_code && poe.poe_name && !current.has(poe.poe_code),
  )
  if (!gone.length) return
  formerNames = {
    ...readFormer(),
    ...Object.fromEntries(gone.map((poe) => [poe.poe_code.toUpperCase(), poe.poe_name])),
  }
  writeJson(FORMER_KEY, formerNames)
}

function formerName(code: string): string | undefined {
  formerNames ??= readFormer()
  return Object.hasOwn(formerNames, code) ? formerNames[code] : undefined
}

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

/** A point of entry by its code, id or name, in capitals or not: records and accounts use all of them. */
export function findPoe(poe: string | null | undefined): PoeRecord | undefined {
  const wanted = poe?.toUpperCase()
  return wanted
    ? globalThis.POE_MAIN?.poes.find(({ poe_code, id, poe_name }) =>
        [poe_code, id, poe_name].some((name) => String(name ?? '').toUpperCase() === wanted),
      )
    : undefined
}

/** The name of a point of entry known by its code, id or name; anything else comes back as it is. */
export function poeDisplayName(poe: string | number | null | undefined): string {
  if (poe == null || poe === '') return '—'
  if (!names?.size) names = buildPoeNameMap()
  const text = String(poe)
  const key = text.toUpperCase()
  return names.get(key) ?? formerName(key) ?? text
}

/** Called by the start-up before the bundle is installed, so that no replacement is missed. */
export function followPoeNames(): void {
  onPageEvent('poe-main-updated', () => {
    names = buildPoeNameMap()
  })
}
