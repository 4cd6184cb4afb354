/*
 * Holds translated phrases in memory, one map per target language, and copies a whole map to
 * storage under a key of its own. Lookups and additions touch memory alone, so they outlast the
 * page only after that language is persisted. Restoring replaces the maps, dropping whatever they
 * held.
 */
import { readJson, writeJson } from '@/core/storage'
import { TARGET_LANGS, type TargetLang } from './languages'

const MOST_KEPT = 5000
const KEPT_WHEN_FULL = 2500

interface CacheEntry {
  v: 1
  t: string
  /** Last use, in milliseconds. */
  ts: number
  src: 'online'
}

const cache: Record<TargetLang, Map<string, CacheEntry>> = { fr: new Map(), pt: new Map(), zh: new Map() }

const translationCacheKey = (lang: TargetLang) => `qt_poe_t_cache_${lang}`

const isEntry = (value: unknown): value is CacheEntry =>
  typeof (value as CacheEntry | null)?.t === 'string' && (value as CacheEntry).t !== ''

export function restoreTranslationCache(): void {
  for (const lang of TARGET_LANGS) {
    const stored = readJson(translationCacheKey(lang))
    const entries = stored !== null && typeof stored === 'object' && !Array.isArray(stored) ? stored : {}
    cache[lang] = new Map(Object.entries(entries).filter(([, entry]) => isEntry(entry)))
  }
}

export const hasCachedTranslation = (phrase: string, lang: TargetLang): boolean => cache[lang].has(phrase)

/** The translation that came earlier, marked as used now. */
export function cachedTranslation(phrase: string, lang: TargetLang): string | null {
  const entry = cache[lang].get(phrase)
  if (!entry) return null
  entry.ts = Date.now()
  return entry.t
}

export function cacheTranslation(phrase: string, lang: TargetLang, translation: string): void {
  cache[lang].set(phrase, { v: 1, t: translation, ts: Date.now(), src: 'online' })
}

function keepLatest(lang: TargetLang, most: number) {
  if (cache[lang].size <= most) return
  // Restoring checks an entry's text but not its time, so a missing `ts` counts as 0 and such
  // entries go first.
  const latest = [...cache[lang]].sort(([, a], [, b]) => (b.ts || 0) - (a.ts || 0)).slice(0, most)
  cache[lang] = new Map(latest)
}

const store = (lang: TargetLang) => writeJson(translationCacheKey(lang), Object.fromEntries(cache[lang]))

export function persistTranslationCache(lang: TargetLang): void {
  keepLatest(lang, MOST_KEPT)
  // When the first write fails, a second one is tried with at most 2,500 entries; memory keeps
  // that shorter map whatever becomes of it.
  if (store(lang)) return
  keepLatest(lang, KEPT_WHEN_FULL)
  store(lang)
}
