/*
 * Checks, with a stubbed localStorage, that persisting trims the cache by last use. 5,001 phrases
 * are cached at time 1 and all but phrase 0 are read at time 2, so phrase 0 alone is dropped.
 */
import { expect, it, vi } from 'vitest'
import { cachedTranslation, cacheTranslation, persistTranslationCache } from './translationCache'

it('keeps the translations that were used last, fewer when storage is short', () => {
  let room = Infinity
  let stored: string[] = []
  vi.stubGlobal('localStorage', {
    setItem(_: string, text: string) {
      const phrases = Object.keys(JSON.parse(text))
      if (phrases.length > room) throw new Error('full')
      stored = phrases
    },
  })
  vi.useFakeTimers({ now: 1 })
  for (let at = 0; at <= 5000; at += 1) cacheTranslation(`phrase ${at}`, 'fr', 'x')
  vi.setSystemTime(2)
  for (let at = 1; at <= 5000; at += 1) cachedTranslation(`phrase ${at}`, 'fr')

  persistTranslationCache('fr')
  expect(stored).toHaveLength(5000)
  expect([cachedTranslation('phrase 0', 'fr'), cachedTranslation('phrase 1', 'fr')]).toEqual([null, 'x'])

  // The write of 5,000 now throws, and half of them, 2,500, fits.
  room = 3000
  persistTranslationCache('fr')
  expect(stored).toHaveLength(2500)
  vi.useRealTimers()
})
