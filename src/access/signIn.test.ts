// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { cacheOfflineCredentials } from './offlineCredentials'
import { readSignedInUser, restoreSession, type SessionRecord } from './session'
import { signInWith } from './signIn'

const officer = { id: 7, username: 'amina', role_key: 'POE_PRIMARY', is_active: true, poe_code: 'QL-A-001' }
const answer = (body: unknown, status = 200) =>
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })),
  )
const noAnswer = () =>
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => {
      throw new TypeError('Failed to fetch')
    }),
  )
const online = (state: boolean) => vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(state)

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  globalThis.SERVER_URL = 'https://records.example/api'
  online(true)
  for (const level of ['info', 'warn', 'groupCollapsed'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
})

describe('signing in', () => {
  it('says what is wrong when the browser stores nothing', async () => {
    answer({ success: true, data: officer })
    vi.stubGlobal('sessionStorage', undefined)
    expect(await signInWith('amina', 'secret')).toMatchObject({ error: expect.stringContaining('store') })
    vi.unstubAllGlobals()
  })

  it.each([
    ['an HTTP error that still says success', { success: true, data: officer }, 500],
    ['a plain success', { success: true, data: officer }, 200],
    ['a yes written as a number', { success: 1, data: officer }, 200],
  ])('accepts %s', async (_name, body, status) => {
    answer(body, status)
    expect(await signInWith('amina', 'secret')).toMatchObject({
      record: { id: 7, _permissions: { can_do_primary_screening: true, can_manage_poes: false } },
    })
    expect(readSignedInUser().username).toBe('amina')
  })

  it.each([
    [{ success: false, message: 'No' }, 'No', ''],
    [{ success: false, error: { reason: '', hint: 'Ask' } }, 'Login failed.', ''],
    [
      { success: false, error: { hint: 'Ask your administrator' } },
      'Login failed.',
      'Ask your administrator',
    ],
    [{ success: false, error: { validation_errors: { a: ['x', 'y'], b: ['z'] } } }, 'Login failed.', 'x y z'],
  ])('is refused by %o, without asking the offline cache', async (body, error, detail) => {
    await cacheOfflineCredentials('amina', 'secret', officer as unknown as SessionRecord, 1)
    answer(body)
    expect(await signInWith('amina', 'secret')).toEqual({ error, detail, refused: true })
    expect(readSignedInUser()).toEqual({})
  })

  it.each([
    [401, { success: false }, false],
    [401, { message: 'This account is switched off' }, false],
    [403, { success: 0 }, false],
    [423, { message: 'Locked' }, false],
    [503, { success: false }, true],
  ])(
    'after a refusal with %i %j the same password opens the device offline: %s',
    async (status, body, opens) => {
      await cacheOfflineCredentials('amina', 'secret', officer as unknown as SessionRecord, 1)
      answer(body, status)
      await signInWith('amina', 'secret')
      online(false)
      expect('record' in (await signInWith('amina', 'secret'))).toBe(opens)
    },
  )

  it('works without the server for the officer who signed in here last, and for nobody else', async () => {
    await cacheOfflineCredentials('Amina ', 'secret', officer as unknown as SessionRecord, 1)
    noAnswer()
    expect(await signInWith('AMINA', 'secret')).toMatchObject({ record: { id: 7, _offline_login: true } })
    expect(await signInWith('amina', 'secret ')).toMatchObject({ error: 'Unable to reach the server.' })
    online(false)
    expect(await signInWith('amina', 'guess')).toMatchObject({
      error: 'You are offline and no cached credentials were found.',
    })
  })

  it.each([
    ['<html>Welcome</html>', 200],
    [{ status: 'maintenance' }, 200],
    [{ message: 'Forbidden' }, 403],
    [{ error: { message: 'Bad gateway' } }, 502],
  ])('takes %j for no answer, and opens the device without the server', async (body, status) => {
    answer(body, status)
    expect(await signInWith('amina', 'secret')).toMatchObject({ error: 'Unable to reach the server.' })
    await cacheOfflineCredentials('amina', 'secret', officer as unknown as SessionRecord, 1)
    for (const _again of [1, 2])
      expect(await signInWith('amina', 'secret')).toMatchObject({ record: { _offline_login: true } })
  })

  it('forgets offline credentials of another server, and never stores the password', async () => {
    await cacheOfflineCredentials('amina', 'secret-word', officer as unknown as SessionRecord, 1)
    expect(localStorage.getItem('POE_OFFLINE_CREDS')).not.toContain('secret-word')
    globalThis.SERVER_URL = 'https://other.example/api'
    noAnswer()
    await signInWith('amina', 'secret-word')
    expect(localStorage.getItem('POE_OFFLINE_CREDS')).toBeNull()
  })
})

describe('restoring after a reload', () => {
  const session = { ...officer, _logged_in_at: '2026-03-01T08:00:00.000Z' }
  it.each([
    ['a record of this server', { ...session, _server_key: 'https://records.example/api' }, true],
    ['one without a server', session, true],
    ['one of another server', { ...session, _server_key: 'https://other.example/api' }, false],
    ['one that is active only in words', { ...session, is_active: 'true' }, false],
    ['one without an id', { ...session, id: 0 }, false],
  ])('%s is kept: %s', (_name, record, kept) => {
    sessionStorage.setItem('AUTH_DATA', JSON.stringify(record))
    expect(restoreSession()?.id).toBe(kept ? 7 : undefined)
    expect(sessionStorage.getItem('AUTH_DATA') !== null).toBe(kept)
  })

  it('removes what it cannot read', () => {
    sessionStorage.setItem('AUTH_DATA', '{broken')
    expect(restoreSession()).toBeNull()
    expect(sessionStorage.getItem('AUTH_DATA')).toBeNull()
  })
})
