import type { TargetLang } from './languages'
import { caseForm } from './phrases/caseForm'
import { codes } from './phrases/codes'
import { exposures } from './phrases/exposures'
import { forms } from './phrases/forms'
import { frame } from './phrases/frame'
import type { Phrases } from './phrases/phrases'
import { reports } from './phrases/reports'
import { screening } from './phrases/screening'
import { travellers } from './phrases/travellers'

/** Each area of screens keeps its own phrases; a phrase stands in one of them. */
const PHRASES: Phrases = {
  ...forms,
  ...frame,
  ...codes,
  ...travellers,
  ...screening,
  ...caseForm,
  ...exposures,
  ...reports,
}

/** The built-in translation of exactly this phrase, else null. */
export const builtinTranslation = (phrase: string, lang: TargetLang): string | null =>
  Object.hasOwn(PHRASES, phrase) ? (PHRASES[phrase]![lang] ?? null) : null
