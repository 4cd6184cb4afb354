import { readonly, ref } from 'vue'
import { onPageEvent } from '@/core/pageEvents'
import { lookupOnlineTranslation } from '@/i18n/displayLanguage'
import labels from './travellerLabels.data.json'

/** What a traveller may read or hear, in the language that the officer holds out to them. */

export const TRAVELLER_LANGS = ['en', 'zh', 'fr', 'es', 'pt'] as const
export type TravellerLang = (typeof TRAVELLER_LANGS)[number]

export const TRAVELLER_LANG_LABELS: Readonly<Record<TravellerLang, string>> = {
  en: 'EN',
  zh: '中文',
  fr: 'FR',
  es: 'ES',
  pt: 'PT',
}

export const TRAVELLER_LANG_NAMES: Readonly<Record<TravellerLang, string>> = {
  en: 'English',
  zh: '中文 (Chinese)',
  fr: 'Français',
  es: 'Español',
  pt: 'Português',
}

/** Labels by their English text; what stands here is there without a network. */
export const TRAVELLER_LABELS: Readonly<Record<string, Partial<Record<string, string>>>> = labels
export type TravellerLabel = keyof typeof labels

const chosen = ref<TravellerLang>('en')
const arrivals = ref(0)
onPageEvent('i18n:translation-ready', () => (arrivals.value += 1))

export const travellerLang = readonly(chosen)

export function setTravellerLang(lang: string): void {
  chosen.value = TRAVELLER_LANGS.find((each) => each === lang) ?? 'en'
}

const lookupTravellerLabel = (text: string | null | undefined, lang: string): string | undefined =>
  text && Object.hasOwn(TRAVELLER_LABELS, text) ? TRAVELLER_LABELS[text]![lang] : undefined

/**
 * A fixed English label in the traveller's language, in English until a translation is known. Whatever reads
 * it while rendering is drawn again. Unknown labels go to an outside service: never pass anything typed.
 */
export function translateForTraveller(text: string | null | undefined): string {
  void arrivals.value
  if (!text || chosen.value === 'en') return text ?? ''
  return lookupTravellerLabel(text, chosen.value) ?? (lookupOnlineTranslation(text, chosen.value) || text)
}

/** `translateForTraveller` for the labels that stand in the table, checked while building. */
export const forTraveller = (label: TravellerLabel): string => translateForTraveller(label)
