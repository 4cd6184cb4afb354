/*
 * Looks phrases up and has the unknown ones translated in batches. A lookup that misses both the
 * built-in table and the cache queues the phrase and restarts a short timer; the flush then sends
 * one batch a language, caches what comes back and emits 'i18n:translation-ready'. The queue is
 * mirrored in storage, so waiting phrases outlive the session. startOnlineTranslation belongs
 * before the first lookup, because queueing a phrase overwrites the stored queue.
 */
import { isOnline } from '@/core/online'
import { emitPageEvent } from '@/core/pageEvents'
import { readJson, removeKey, writeJson } from '@/core/storage'
import { isTargetLang, type TargetLang } from './languages'
import { builtinTranslation } from './phraseTables'
import {
  cachedTranslation,
  cacheTranslation,
  hasCachedTranslation,
  persistTranslationCache,
  restoreTranslationCache,
} from './translationCache'
import { hasTranslationService, reachTranslationService, translateBatch } from './translationProviders'

const QUEUE_KEY = 'qt_poe_t_queue'
const GATHER_MS = 400
const SETTLE_MS = 250
const PROBE_EVERY_MS = 60_000
const OFFLINE_MESSAGE = 'Some translations need internet — showing English until back online.'

interface QueuedPhrase {
  key: string
  lang: TargetLang
}

/** The phrases that wait for an online translation, in the order of their first use. */
export const translationQueue = new Map<string, QueuedPhrase>()

let translationOnline = isOnline()
let offlineNoticeRaised = false
/**
 * Failed batches in a row: one success sets it back to 0 and so ends the back-off.
 */
let failures = 0
let lastFailureAt = 0
let gatherTimer: ReturnType<typeof setTimeout> | undefined
let backOffTimer: ReturnType<typeof setTimeout> | undefined
let running: Promise<void> | null = null
let askedAgain = false

const queueKeyOf = (phrase: string, lang: TargetLang) => `${lang}::${phrase}`

function persistTranslationQueue() {
  if (translationQueue.size === 0) removeKey(QUEUE_KEY)
  else writeJson(QUEUE_KEY, [...translationQueue.values()])
}

function restoreTranslationQueue() {
  const stored = readJson(QUEUE_KEY)
  translationQueue.clear()
  if (!Array.isArray(stored)) return
  // Storage may hold anything, so each entry is checked, and a null one counts as empty.
  // Rebuilding the map key merges duplicates.
  for (const entry of stored as (Partial<QueuedPhrase> | null)[]) {
    const { key, lang } = entry ?? {}
    if (typeof key === 'string' && key !== '' && isTargetLang(lang))
      translationQueue.set(queueKeyOf(key, lang), { key, lang })
  }
}

/** Told once in each time without a network, and only where a network would help. */
function announceTranslationOffline() {
  if (offlineNoticeRaised || !hasTranslationService()) return
  offlineNoticeRaised = true
  emitPageEvent('i18n:offline-notice', { pending: translationQueue.size, message: OFFLINE_MESSAGE })
}

function queueMissingPhrase(phrase: string, lang: TargetLang) {
  const queueKey = queueKeyOf(phrase, lang)
  // Screens look the same phrase up at each drawing. Without this check, every repeat would
  // restart the timer below and put off the flush.
  if (translationQueue.has(queueKey) || hasCachedTranslation(phrase, lang)) return
  translationQueue.set(queueKey, { key: phrase, lang })
  persistTranslationQueue()
  clearTimeout(gatherTimer)
  gatherTimer = setTimeout(() => void flushTranslationQueue(), GATHER_MS)
  if (!translationOnline) announceTranslationOffline()
}

/**
 * The phrase in the given language, from the built-in table or an earlier online translation. Else the
 * phrase itself, which is then queued for an outside service: pass fixed interface phrases only, never
 * anything from a record.
 */
export function lookupOnlineTranslation(phrase: string | null | undefined, lang: string): string {
  if (!phrase) return ''
  if (!isTargetLang(lang)) return phrase
  const known = builtinTranslation(phrase, lang) ?? cachedTranslation(phrase, lang)
  if (known !== null) return known
  queueMissingPhrase(phrase, lang)
  return phrase
}

/**
 * The wait doubles from 60 s after one failure to 120 s and 240 s; from the fourth on, the cap of
 * 300 s holds.
 */
const backOffMs = () => (failures === 0 ? 0 : Math.min(30_000 * 2 ** Math.min(failures, 5), 300_000))

function waitingByLanguage(): Map<TargetLang, string[]> {
  const phrases = new Map<TargetLang, string[]>()
  for (const { key, lang } of translationQueue.values())
    phrases.set(lang, [...(phrases.get(lang) ?? []), key])
  return phrases
}

async function translateWaiting() {
  for (const [lang, phrases] of waitingByLanguage()) {
    try {
      const translations = await translateBatch(phrases, lang)
      // Translations are matched to phrases by position. A phrase with an empty result stays
      // queued for a later flush.
      phrases.forEach((phrase, index) => {
        const translation = translations[index]
        if (!translation) return
        cacheTranslation(phrase, lang, translation)
        translationQueue.delete(queueKeyOf(phrase, lang))
      })
    } catch {
      failures += 1
      lastFailureAt = Date.now()
      // The remaining languages are not tried after a failure. Their phrases stay queued, and what
      // earlier languages brought is already cached.
      break
    }
    persistTranslationCache(lang)
    failures = 0
    emitPageEvent('i18n:translation-ready', { lang, count: phrases.length })
  }
  persistTranslationQueue()
  if (translationQueue.size === 0) offlineNoticeRaised = false
}

/** Sends the waiting phrases, one request a language. Never rejects. */
async function flushTranslationQueue(): Promise<void> {
  if (translationQueue.size === 0 || !translationOnline || !hasTranslationService()) return
  // The running pass took its list of phrases at the start, so later ones are not in it. The flag
  // makes the first caller go round again once that pass ends.
  if (running) {
    askedAgain = true
    return running
  }
  // With one failure 20 s ago, 40 s of the 60 s remain; the flush ends here and a single timer
  // repeats it then.
  const wait = lastFailureAt + backOffMs() - Date.now()
  if (failures > 0 && wait > 0) {
    clearTimeout(backOffTimer)
    backOffTimer = setTimeout(() => void flushTranslationQueue(), wait)
    return
  }
  running = translateWaiting().finally(() => {
    running = null
  })
  await running
  if (askedAgain) {
    askedAgain = false
    await flushTranslationQueue()
  }
}

function setTranslationOnline(online: boolean) {
  if (online === translationOnline) return
  translationOnline = online
  if (!online) return
  offlineNoticeRaised = false
  setTimeout(() => void flushTranslationQueue(), SETTLE_MS)
}

async function probeTranslationService() {
  if (translationQueue.size === 0 || !hasTranslationService()) return
  try {
    await reachTranslationService()
  } catch {
    // A failed probe leaves the decision to the browser's own state, while a successful one below
    // counts as online whatever the browser reports.
    setTranslationOnline(isOnline())
    return
  }
  setTranslationOnline(true)
  await flushTranslationQueue()
}

/** Reads back what earlier sessions left and follows the network from now on. */
export function startOnlineTranslation(): void {
  restoreTranslationCache()
  restoreTranslationQueue()
  // Read again, since the network may have changed between the loading of this module and the
  // start.
  translationOnline = isOnline()
  window.addEventListener('online', () => setTranslationOnline(true))
  window.addEventListener('offline', () => setTranslationOnline(false))
  setInterval(() => void probeTranslationService(), PROBE_EVERY_MS)
}
