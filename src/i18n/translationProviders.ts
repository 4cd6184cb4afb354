import { deployment } from '@/core/deployment'
import type { TargetLang } from './languages'

declare global {
  /** Settings that a deployment may also put on the page, before or after the start. */
  var GOOGLE_TRANSLATE_API_KEY: string | undefined
  var LIBRETRANSLATE_URL: string | undefined
}

const REQUEST_MS = 12_000
const PROBE_MS = 5_000

async function fetchWithin<T>(
  limitMs: number,
  address: string,
  init: RequestInit,
  read: (answer: Response) => Promise<T> | T,
): Promise<T> {
  const abort = new AbortController()
  const timer = setTimeout(() => abort.abort(), limitMs)
  try {
    return await read(await fetch(address, { ...init, credentials: 'omit', signal: abort.signal }))
  } finally {
    clearTimeout(timer)
  }
}

const googleKey = () => globalThis.GOOGLE_TRANSLATE_API_KEY || deployment.translationKey
const libreTranslate = () =>
  (globalThis.LIBRETRANSLATE_URL || deployment.translationServer).replace(/\/+$/, '')
const usesGoogle = () => Boolean(googleKey() && deployment.cloudTranslationAddress)

/** Where this deployment has its phrases translated; empty when nothing may leave the device. */
const serviceAddress = () => (usesGoogle() ? deployment.cloudTranslationAddress : libreTranslate())

export const hasTranslationService = (): boolean => serviceAddress() !== ''

/** Any answer counts as reachable; without one this rejects. */
export const reachTranslationService = (): Promise<void> =>
  fetchWithin(PROBE_MS, `${serviceAddress()}/`, { method: 'HEAD', mode: 'no-cors' }, () => {})

const requestTranslation = (address: string, phrases: string[], target: TargetLang): Promise<unknown> =>
  fetchWithin(
    REQUEST_MS,
    address,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ q: phrases, source: 'en', target, format: 'text' }),
    },
    (answer) => {
      if (!answer.ok) throw new Error(`Translation refused (HTTP ${answer.status})`)
      return answer.json()
    },
  )

const textOf = (value: unknown): string | null => (typeof value === 'string' && value !== '' ? value : null)

type Translated = { translatedText?: unknown } | null | undefined

async function translateViaGoogle(phrases: string[], target: TargetLang, key: string) {
  const address = `${deployment.cloudTranslationAddress}/language/translate/v2?key=${encodeURIComponent(key)}`
  const answer = (await requestTranslation(address, phrases, target)) as {
    data?: { translations?: Translated[] }
  } | null
  const translations = answer?.data?.translations
  return phrases.map((_, index) => textOf(translations?.[index]?.translatedText))
}

async function translateViaLibreTranslate(phrases: string[], target: TargetLang) {
  const answer = (await requestTranslation(`${libreTranslate()}/translate`, phrases, target)) as
    Translated[] | Translated
  if (Array.isArray(answer)) return phrases.map((_, index) => textOf(answer[index]?.translatedText))
  // A list of phrases may come back as one object with a list, a single one with a plain text.
  const texts = [answer?.translatedText].flat()
  return phrases.map((_, index) => textOf(texts[index]))
}

/** The translation of each phrase, null where the service gave none. Rejects when the request fails. */
export const translateBatch = (phrases: string[], target: TargetLang): Promise<(string | null)[]> =>
  usesGoogle()
    ? translateViaGoogle(phrases, target, googleKey())
    : translateViaLibreTranslate(phrases, target)
