import type { TargetLang } from './languages'
import { PHRASES_FR } from './phrasesFr'
import { PHRASES_PT } from './phrasesPt'
import { PHRASES_ZH } from './phrasesZh'

const TABLES: Record<TargetLang, Readonly<Record<string, string>>> = {
  fr: PHRASES_FR,
  pt: PHRASES_PT,
  zh: PHRASES_ZH,
}

/** The built-in translation of exactly this phrase, else null. */
export const builtinTranslation = (phrase: string, lang: TargetLang): string | null =>
  Object.hasOwn(TABLES[lang], phrase) ? TABLES[lang][phrase]! : null
