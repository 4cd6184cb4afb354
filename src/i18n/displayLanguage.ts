import { readonly, ref } from 'vue'
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import { readText, writeText } from '@/core/storage'
import { isDisplayLang, LANG_LABELS, LANG_NAMES, SUPPORTED_LANGS, type DisplayLang } from './languages'
import { lookupOnlineTranslation, startOnlineTranslation, translationQueue } from './onlineTranslation'
import { builtinTranslation } from './phraseTables'

export { LANG_LABELS, LANG_NAMES, lookupOnlineTranslation, SUPPORTED_LANGS, translationQueue }

const LANG_KEY = 'sc_display_lang'

const chosenLang = ref<DisplayLang>('en')
const arrivals = ref(0)

/** The language of the interface. Whatever reads it while rendering is drawn again when it changes. */
export const currentLang = readonly(chosenLang)

function applyLang(lang: DisplayLang): void {
  chosenLang.value = lang
  // Screen readers pronounce by it, and browsers offer no translation of a page in the reader's language.
  document.documentElement.lang = lang
}

export function setLang(lang: string): void {
  if (!isDisplayLang(lang) || lang === chosenLang.value) return
  applyLang(lang)
  writeText(LANG_KEY, lang)
  emitPageEvent('app:lang-changed', { lang })
}

/**
 * An English interface phrase in the officer's language, in English until a translation is known.
 * Unknown phrases go to an outside service: never pass names, notes, codes or server messages.
 */
export function t(phrase: string | null | undefined, fallback?: string | null): string {
  if (!phrase && phrase !== '') return fallback ?? ''
  void arrivals.value
  const lang = chosenLang.value
  if (lang === 'en') return fallback ?? phrase
  const builtin = builtinTranslation(phrase, lang)
  if (builtin !== null) return builtin
  const translation = lookupOnlineTranslation(phrase, lang)
  return translation && translation !== phrase ? translation : fallback || phrase
}

/**
 * `t` for a phrase with values in it: "Version {version} found". Where a translation by machine has lost
 * the place of one, the English phrase serves.
 */
export function tWith(phrase: string, values: Record<string, string | number>): string {
  const places = Object.keys(values).filter((name) => phrase.includes(`{${name}}`))
  const translation = t(phrase)
  const isWhole = places.every((name) => translation.includes(`{${name}}`))
  return places.reduce(
    (text, name) => text.replace(`{${name}}`, () => String(values[name])),
    isWhole ? translation : phrase,
  )
}

/** "1 record", "3 records": the count and its word go to translation together. */
export const tCount = (count: number, one: string, many = `${one}s`): string =>
  tWith(`{count} ${count === 1 ? one : many}`, { count })

export const useDisplayLanguage = () => ({
  t,
  setLang,
  currentLang,
  SUPPORTED_LANGS,
  LANG_LABELS,
  LANG_NAMES,
})

/** Called once by the start-up, before anything is drawn. */
export function startTranslation(): void {
  const stored = readText(LANG_KEY)
  applyLang(isDisplayLang(stored) ? stored : 'en')
  startOnlineTranslation()
  onPageEvent('i18n:translation-ready', () => {
    arrivals.value += 1
  })
}
