// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { onPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import type { PoeBundle } from './bundle'
import { BUILTIN_POE_BUNDLE } from './builtinBundle'
import { installPoeBundle, refreshPoeBundle } from './poeBundle'
import { buildPoeNameMap, followPoeNames, poeDisplayName } from './poeNames'

/**
 * The empty lists for metadata and notes are truthy, so such a bundle counts as usable as soon as
 * it has one point of entry.
 */
const bundleWith = (...poes: unknown[]) =>
  ({ metadata: [], traveler_notes: [], administrative_groups: [], poes }) as unknown as PoeBundle
const HILL = { id: 7, poe_code: 'QL-HILL-001', poe_name: 'Hill Gate' }

/**
 * Both listeners are registered once for all tests, so only the recorded calls are cleared in
 * between. The name map follows the same event as this mock.
 */
const announced = vi.fn()
onPageEvent('poe-main-updated', announced)
followPoeNames()

/**
 * Builds a new Response for each request, because a body can be read only once. Null stays null
 * here, since a Response with status 304 may not have a body.
 */
const answerWith = (body: unknown, init: ResponseInit = {}) =>
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => new Response(body === null ? null : JSON.stringify(body), init)),
  )
const sentHeaders = () => vi.mocked(fetch).mock.lastCall![1]!.headers as Record<string, string>

// The server has nothing new unless a test says otherwise, and the built-in bundle is in force.
beforeEach(() => {
  localStorage.clear()
  announced.mockClear()
  answerWith(null, { status: 304 })
  globalThis.SERVER_URL = 'https://server.test/api/'
  globalThis.POE_MAIN = BUILTIN_POE_BUNDLE
})

describe('the bundle at start', () => {
  it('is the stored one when usable, else the built-in one', () => {
    writeJson('poe_main_cache_v1', { data: bundleWith(HILL), etag: null })
    installPoeBundle()
    // Compared by content, as the stored bundle has been through JSON and is a new object.
    expect(globalThis.POE_MAIN.poes).toEqual([HILL])

    // A bundle without points of entry is not usable, so the start falls back to the built-in one.
    writeJson('poe_main_cache_v1', { data: bundleWith(), etag: '"old"' })
    installPoeBundle()
    expect(globalThis.POE_MAIN).toBe(BUILTIN_POE_BUNDLE)
  })
})

describe('a refresh', () => {
  it('puts a newer bundle in force, stores it and announces it', async () => {
    writeJson('poe_main_cache_v1', { data: null, etag: '"old"' })
    // Version 0 must arrive as 0 and not as null, although it is falsy.
    answerWith(
      { data: bundleWith(HILL), meta: { version: 0, counts: { poes: 1 } } },
      { headers: { ETag: '"new"' } },
    )
    await refreshPoeBundle()

    expect(fetch).toHaveBeenCalledWith('https://server.test/api/poes/bundle', expect.anything())
    // The stored tag goes out with the request, so that the server can answer 304 when nothing has
    // changed.
    expect(sentHeaders()['If-None-Match']).toBe('"old"')
    expect(globalThis.POE_MAIN.poes).toEqual([HILL])
    expect(readJson('poe_main_cache_v1')).toMatchObject({ etag: '"new"', version: 0, data: { poes: [HILL] } })
    expect(announced).toHaveBeenCalledExactlyOnceWith({ etag: '"new"', version: 0, counts: { poes: 1 } })
    // The name map was rebuilt by the event, and the lookup ignores the case of the code.
    expect(poeDisplayName('ql-hill-001')).toBe('Hill Gate')
  })

  // The new bundle names only Bay. Hill Gate is found because its name was set aside, under its
  // code in capitals, before the old bundle was replaced.
  it('leaves their names to the points of entry that it takes away', async () => {
    globalThis.POE_MAIN = bundleWith(HILL)
    answerWith({ data: bundleWith({ id: 8, poe_code: 'QL-BAY-001', poe_name: 'Bay' }) })
    await refreshPoeBundle()
    expect(poeDisplayName('ql-hill-001')).toBe('Hill Gate')
  })

  // Each answer fails for another reason: 304 and 500 are not successes, even with a usable body,
  // an empty list is unusable, and the undefined notes vanish when the body is turned into JSON.
  it.each([
    ['unchanged', null, { status: 304 }],
    ['without points of entry', { data: bundleWith() }, {}],
    ['without notes', { data: { ...bundleWith(HILL), traveler_notes: undefined } }, {}],
    ['refused', { data: bundleWith(HILL) }, { status: 500 }],
  ])('keeps the present bundle when the answer is %s', async (_, body, init) => {
    answerWith(body, init)
    await refreshPoeBundle()
    expect(globalThis.POE_MAIN).toBe(BUILTIN_POE_BUNDLE)
    expect(readJson('poe_main_cache_v1')).toBeNull()
    expect(announced).not.toHaveBeenCalled()
  })
})

describe('display names', () => {
  // The null entry ends the reading, so LATE behind it gets no name. The entry with id 0 has no
  // key for its id, and without a name it is shown by its code.
  it('are found by code, id or name in any case; what is unknown stays as it is', () => {
    globalThis.POE_MAIN = bundleWith(HILL, { id: 0, poe_code: 'QL-BARE-001', poe_name: '' }, null, {
      poe_code: 'LATE',
      poe_name: 'Never read',
    })
    const names = buildPoeNameMap()
    expect([...names]).toEqual([
      ['QL-HILL-001', 'Hill Gate'],
      ['7', 'Hill Gate'],
      ['HILL GATE', 'Hill Gate'],
      ['QL-BARE-001', 'QL-BARE-001'],
    ])
    // Number 0 is a value and is shown, while empty text, null and undefined give a dash. The word
    // constructor must not find the property that every plain object inherits.
    expect(['', null, undefined, 0, 'constructor'].map(poeDisplayName)).toEqual([
      '—',
      '—',
      '—',
      '0',
      'constructor',
    ])
  })
})
