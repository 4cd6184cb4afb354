import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { accountsOf, findAccount, type Account } from '@server/accounts'
import type { Disturbance } from '@server/testControls'
import { dbDelete, dbGetAll, dbPut } from '@/db/operations'
import { emptyUserForm, userFormOf, type UserForm } from './userForm'
import { createUserRecords, type UserRecords, type UserRecordsHost } from './userRecords'

const dataDir = mkdtempSync(join(tmpdir(), 'users-'))
let server: RunningServer
let online = true
let signedIn: Account
const notices: string[] = []
let records: UserRecords

const host: UserRecordsHost = {
  toast: (text) => void notices.push(text),
  isOnline: () => online,
  filter: () => ({}),
}
const screen = () => createUserRecords(host)

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  const admin = (signedIn = findAccount(server.database, 'national_admin')!)
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  vi.stubGlobal('COUNTRY_CODE', admin.country_code)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(async () => {
  for (const row of await dbGetAll('users_local')) await dbDelete('users_local', row.client_uuid)
  server.controls!.reset()
  online = true
  signedIn = findAccount(server.database, 'national_admin')!
  notices.length = 0
  records = screen()
})
afterEach(() => records.stop())

let count = 0
const officer = (changes: Partial<UserForm> = {}): UserForm => ({
  ...emptyUserForm(),
  full_name: 'Ada Ferrow',
  username: `ada.ferrow${++count}`,
  password: 'topsecret1',
  role_key: 'NATIONAL_ADMIN',
  ...changes,
})
/** Without a look at the form as it was opened, everything in it counts as typed. */
const save = (form: UserForm, opened = emptyUserForm()) => records.saveUser(form, opened)
const disturb = (disturbance: Disturbance) => server.controls!.disturb(disturbance)
const named = (username: string) => records.state.rows.filter((row) => row.username === username)
const onServer = (username: string) =>
  [...accountsOf(server.database).all()].filter((account) => account.username === username)

async function signsIn(login: string, password: string): Promise<boolean> {
  const headers = { 'Content-Type': 'application/json' }
  const body = JSON.stringify({ login, password })
  return (await fetch(`${server.address}/api/auth/login`, { method: 'POST', headers, body })).ok
}

it('creates an account offline, keeps its password out of storage, and sends it once', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', drop: 'after' })
  expect(await save(form)).toMatchObject({
    confirmation: 'Saved offline. Will upload when online.',
  })
  expect(named(form.username)).toContainEqual(expect.objectContaining({ sync_status: 'UNSYNCED', id: null }))
  expect(JSON.stringify(await dbGetAll('users_local'))).not.toContain('topsecret1')

  await records.uploadAllPendingUsers()
  expect(named(form.username)).toMatchObject([{ sync_status: 'SYNCED' }])
  expect(onServer(form.username)).toHaveLength(1)
  expect(await signsIn(form.username, 'topsecret1')).toBe(true)
})

it('asks for the password again when the screen was left before the account arrived', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', status: 503, body: { success: false } })
  await save(form)
  records.stop()
  records = screen()
  await records.loadUsers()
  await records.uploadAllPendingUsers()
  expect(named(form.username)).toMatchObject([
    { sync_status: 'FAILED', last_sync_error: expect.stringContaining('re-enter the password') },
  ])
  expect(onServer(form.username)).toHaveLength(0)
})

it.each([
  [409, { message: 'Taken.' }, { error: 'Taken.' }, 'FAILED'],
  [
    422,
    { errors: { username: ['Too short.'] } },
    { faults: { username: 'Too short.' }, error: 'Too short.' },
    'FAILED',
  ],
  [500, {}, { confirmation: 'Saved offline. Will upload when connection improves.' }, 'UNSYNCED'],
  [
    429,
    { message: 'Slow down' },
    { confirmation: 'Saved offline. Will upload when connection improves.' },
    'UNSYNCED',
  ],
])('a save answered %i', async (status, body, outcome, sync_status) => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', status, body: { success: false, ...body } })
  expect(await save(form)).toMatchObject(outcome)
  expect(named(form.username)).toMatchObject([{ sync_status }])

  // Corrected in the same form, it stays one account.
  expect(await save(form)).toMatchObject({ confirmation: 'User created and uploaded.' })
  expect(named(form.username)).toMatchObject([{ sync_status: 'SYNCED' }])
})

it('keeps the password of an account that was refused, for when it is corrected', async () => {
  signedIn = findAccount(server.database, 'poe_admin')!
  const form = officer()
  expect(await save(form)).toEqual({ closesAfterMs: 1100 })
  expect(notices.at(-1)).toMatch(/beyond what your own account may give/)
  const reopened = openForm(form.username)
  const { province_code, pheoc_code, district_code, poe_code } = signedIn
  const assignment = { province_code, pheoc_code, district_code, poe_code } as UserForm['assignment']
  await save({ ...reopened, role_key: 'SCREENER', assignment }, reopened)
  expect(await signsIn(form.username, 'topsecret1')).toBe(true)
})

it('an edit that could not be sent outlives every refresh and arrives', async () => {
  const form = officer()
  await save(form)
  disturb({ path: '/users/', method: 'PATCH', status: 503, times: 1, body: { success: false } })
  await save({ ...form, full_name: 'Ada Marlow', password: '' })
  for (let refresh = 0; refresh < 3; refresh += 1) await records.loadUsers()
  expect(named(form.username)).toMatchObject([{ full_name: 'Ada Marlow', sync_status: 'UNSYNCED' }])
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([{ full_name: 'Ada Marlow' }])
})

/** Another administrator blocks the account, straight on the server. */
function blockOnServer(username: string): void {
  const accounts = accountsOf(server.database)
  server.database.write(accounts.change({ ...onServer(username)[0]!, is_active: false }))
}
const openForm = (username: string) => userFormOf(named(username)[0]!, (code) => code)

it.each([
  ['that was edited here before', () => {}],
  ['whose edit is made offline', () => disturb({ path: '/users/', method: 'PATCH', drop: 'before' })],
  ['whose edit arrives unheard', () => disturb({ path: '/users/', method: 'PATCH', drop: 'after' })],
  [
    'of a server that writes "no" as text',
    (username: string) => {
      const data = onServer(username).map((account) => ({ ...account, is_active: '0' }))
      disturb({ path: '/users', method: 'GET', body: { success: true, data }, times: 9 })
    },
  ],
])('a blocked account stays blocked: one %s', async (_, trouble) => {
  const form = officer()
  await save(form)
  for (const phone of ['1', '2', '3']) {
    const opened = openForm(form.username)
    await save({ ...opened, phone }, opened)
  }
  blockOnServer(form.username)
  const opened = openForm(form.username)
  await records.followServer()
  trouble(form.username)
  await save({ ...opened, phone: '4' }, opened)
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([{ is_active: false, phone: '4' }])
  expect(named(form.username)).toMatchObject([{ is_active: false, phone: '4', sync_status: 'SYNCED' }])
})

it('lets an account in again that a server no longer lists once it is blocked', async () => {
  const form = officer()
  await save(form)
  const opened = openForm(form.username)
  const toggle = () => records.toggleUserActive(named(form.username)[0]!)
  await toggle()
  expect(onServer(form.username)).toMatchObject([{ is_active: false }])

  disturb({ path: '/users', method: 'GET', body: { success: true, data: { items: [] } }, times: 9 })
  await toggle()
  expect(onServer(form.username)).toMatchObject([{ is_active: true }])
  blockOnServer(form.username)
  await save({ ...opened, phone: '5' }, opened)
  expect(onServer(form.username)).toMatchObject([{ is_active: false }])
})

it.each(['/users', '/status'])(
  'a slip of the finger that never arrived undoes no blocking: %s out of reach',
  async (path) => {
    const form = officer()
    await save(form)
    const toggle = () => records.toggleUserActive(named(form.username)[0]!)
    disturb({ path, drop: 'before', times: path === '/users' ? 99 : 1 })
    await toggle()
    blockOnServer(form.username)
    await toggle()
    server.controls!.reset()
    await records.uploadAllPendingUsers()
    expect(onServer(form.username)).toMatchObject([{ is_active: false }])
    expect(notices).not.toContain('User activated.')
    await toggle()
    expect(onServer(form.username)).toMatchObject([{ is_active: true }])
  },
)

it('blocks nobody else when a server comes back that has given the number out anew', async () => {
  const form = officer()
  await save(form)
  const stranger = {
    ...onServer(form.username)[0]!,
    username: 'bob.halden',
    created_at: '2026-03-02 08:00:00',
  }
  server.database.write(accountsOf(server.database).change(stranger))
  disturb({ path: '/users', method: 'GET', status: 503, times: 9 })
  await records.toggleUserActive(named(form.username)[0]!)
  expect(onServer('bob.halden')).toMatchObject([{ is_active: true }])
})

it('takes an account that the server lists for no lost one, whatever a gateway answers', async () => {
  const form = officer()
  await save(form)
  disturb({ path: '/status', status: 404, body: { message: 'No route.' } })
  await records.toggleUserActive(named(form.username)[0]!)
  expect(named(form.username)).toMatchObject([{ sync_status: 'FAILED', last_sync_error: 'No route.' }])
})

it('an edit that waits takes back nothing that somebody else has changed since', async () => {
  const form = officer()
  await save(form)
  const opened = openForm(form.username)
  disturb({ path: '/users/', method: 'PATCH', drop: 'before' })
  await save({ ...opened, phone: '5' }, opened)
  blockOnServer(form.username)
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([{ is_active: false, phone: '5' }])
})

it('an account keeps the point of entry that somebody else has chosen in the same district', async () => {
  const place = { province_code: 'North', pheoc_code: 'North', district_code: 'Hills', poe_code: '' }
  const form = officer({ role_key: 'DISTRICT_SUPERVISOR', assignment: { ...place, district_code: 'Lakes' } })
  await save(form)
  const opened = openForm(form.username)
  disturb({ path: '/users/', method: 'PATCH', drop: 'before' })
  await save({ ...opened, assignment: place }, opened)
  const posted = { role_key: 'SCREENER', district_code: 'Hills', poe_code: 'Gate' } as const
  const accounts = accountsOf(server.database)
  server.database.write(accounts.change({ ...onServer(form.username)[0]!, ...posted }))
  await records.followServer()
  await records.showStored()
  expect(named(form.username)).toMatchObject([
    { ...posted, assignment: { poe_code: 'Gate' }, overruled: null },
  ])
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([posted])
})

it('an account that older versions kept in two rows becomes one, as the server has it', async () => {
  const form = officer()
  await save(form)
  const [row] = named(form.username)
  const old = { ...row!, last_synced_record_version: undefined, full_name: 'Long Ago' }
  await dbPut('users_local', { ...old, record_version: 9 })
  await dbPut('users_local', { ...old, client_uuid: `srv-${row!.id}`, record_version: 3 })
  await records.loadUsers()
  expect(named(form.username)).toMatchObject([{ full_name: 'Ada Ferrow' }])
  expect((await dbGetAll('users_local')).filter(({ id }) => id === row!.id)).toHaveLength(1)
})

it('a status that was changed offline is not taken back by the server’s list', async () => {
  const form = officer()
  await save(form)
  disturb({ path: '/status', status: 503, body: { success: false } })
  await records.toggleUserActive(named(form.username)[0]!)
  await records.loadUsers()
  expect(named(form.username)).toMatchObject([{ is_active: false }])
  await vi.waitFor(() => expect(records.state.progress).toBeNull())
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([{ is_active: false }])
})

it('takes the server’s account in place of one that exists there already, of the same person only', async () => {
  const form = officer({ phone: '+990 1' })
  await save(form)
  const again = officer({ username: form.username })
  expect(await save(again)).toMatchObject({ closesAfterMs: 900 })
  expect(named(form.username)).toMatchObject([{ phone: '+990 1', sync_status: 'SYNCED' }])

  const namesake = officer({ username: form.username, phone: '+990 2' })
  expect(await save(namesake)).toEqual({ error: 'Username or email already taken.' })
  expect(named(form.username)).toMatchObject([
    { phone: '+990 1' },
    {
      phone: '+990 2',
      sync_status: 'FAILED',
      last_sync_error: expect.stringContaining('Choose a different'),
    },
  ])
  namesake.username = 'ada.ferrow.second'
  expect(await save(namesake)).toMatchObject({ confirmation: 'User created and uploaded.' })
  expect(await signsIn('ada.ferrow.second', 'topsecret1')).toBe(true)
})

it('removes a refused account for good, but none that the server may have', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', status: 409, body: { success: false, message: 'Taken.' } })
  await save(form)
  await records.discardUser(form.key!)
  expect(named(form.username)).toEqual([])

  const unheard = officer()
  disturb({ path: '/users', method: 'POST', drop: 'after' })
  await save(unheard)
  await records.discardUser(unheard.key!)
  await records.loadUsers()
  expect(named(unheard.username)).toMatchObject([{ sync_status: 'SYNCED' }])
})

it('says nothing of a repair when nothing was repaired', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', status: 400, times: 5, body: { success: false, message: 'No.' } })
  await save(form)
  await records.repairAllDamagedUsers()
  expect(notices.at(-1)).toMatch(/^Still rejected/)
})

it('corrects an account that had arrived though its answer was lost', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', drop: 'after' })
  await save(form)
  await save({ ...form, full_name: 'Ada Marlow', password: 'another-one' })
  expect(onServer(form.username)).toMatchObject([{ full_name: 'Ada Marlow' }])
  expect(await signsIn(form.username, 'another-one')).toBe(true)
})

it('keeps what was changed while the account was on its way', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', drop: 'before' })
  await save(form)
  disturb({ path: '/users', method: 'POST', delayMs: 100 })
  const upload = records.uploadUserRecord(named(form.username)[0]!)
  await vi.waitFor(() => expect(server.controls!.requests('/users', 'POST')).toHaveLength(2))
  await records.toggleUserActive(named(form.username)[0]!)
  await upload
  expect(named(form.username)).toMatchObject([{ is_active: false, sync_status: 'UNSYNCED' }])
  await records.uploadAllPendingUsers()
  expect(onServer(form.username)).toMatchObject([{ is_active: false }])
})

it('sends a refused edit too when the status is changed after it', async () => {
  const form = officer()
  await save(form)
  disturb({ path: '/users/', method: 'PATCH', status: 429 })
  await save({ ...form, full_name: 'Ada Marlow', password: '' })
  await records.toggleUserActive(named(form.username)[0]!)
  await vi.waitFor(() => expect(named(form.username)).toMatchObject([{ sync_status: 'SYNCED' }]))
  expect(onServer(form.username)).toMatchObject([{ full_name: 'Ada Marlow', is_active: false }])
})

it('a new password that could not be sent arrives later, or is asked for again', async () => {
  const form = officer()
  await save(form)
  for (const password of ['second-one', 'third-one']) {
    disturb({ path: '/users/', method: 'PATCH', drop: 'before' })
    await save({ ...form, password })
    if (password === 'third-one') {
      records.stop()
      records = screen()
      await records.loadUsers()
    }
    await records.uploadAllPendingUsers()
    expect(await signsIn(form.username, 'second-one')).toBe(true)
  }
  expect(named(form.username)).toMatchObject([
    { sync_status: 'FAILED', last_sync_error: expect.stringContaining('re-enter the password') },
  ])
})

it('sends a new password though its screen is left while it is being saved', async () => {
  const form = officer()
  await save(form)
  await vi.waitFor(() => expect(records.state.isLoading).toBe(false))
  server.controls!.reset()
  disturb({ path: '/users', method: 'GET', delayMs: 100 })
  const saved = save({ ...form, password: 'second-one' })
  await vi.waitFor(() => expect(server.controls!.requests('/users')).not.toEqual([]))
  records.stop()
  await saved
  expect(await signsIn(form.username, 'second-one')).toBe(true)
})

it('sends an account that another tab gave up for want of its password', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', drop: 'before' })
  await save(form)
  vi.resetModules()
  const otherTab = (await import('./userRecords')).createUserRecords(host)
  await otherTab.loadUsers()
  await otherTab.uploadAllPendingUsers()
  expect(onServer(form.username)).toHaveLength(0)
  await records.loadUsers()
  await records.uploadAllPendingUsers()
  expect(await signsIn(form.username, 'topsecret1')).toBe(true)
})

it('shows and sends nothing of another district’s accounts that lie on the same phone', async () => {
  const form = officer()
  disturb({ path: '/users', method: 'POST', drop: 'before' })
  await save(form)
  const everybody = records.state.rows.length

  signedIn = { ...findAccount(server.database, 'district_supervisor')!, district_code: 'Elsewhere' }
  online = false
  await records.loadUsers()
  expect(records.state.rows).toEqual([])
  signedIn = findAccount(server.database, 'national_admin')!
  await records.loadUsers()
  expect(records.state.rows).toHaveLength(everybody)
})

it('knows all accounts of a server that gives them a page at a time', async () => {
  const { id: _id, username: _username, ...fields } = onServer('screener')[0]!
  const accounts = accountsOf(server.database)
  const last = { ...fields, id: accounts.newId(), username: 'last.page', email: '', full_name: 'Last Page' }
  server.database.write(accounts.change(last))
  const send = globalThis.fetch
  let asked = 0
  vi.stubGlobal('fetch', async (address: string, request: RequestInit) => {
    const url = new URL(address)
    if (request.method !== 'GET' || !url.pathname.endsWith('/users')) return send(address, request)
    url.searchParams.set('per_page', String(accounts.size - 1))
    asked += 1
    const answer = await (await send(url.href, request)).json()
    // It counts the accounts, but not the pages.
    delete answer.data.pages
    return Response.json(answer)
  })
  await records.loadUsers()
  expect(records.state.rows).toHaveLength(accounts.size)
  expect(asked).toBeLessThan(5)
  // A change finds its account there too.
  await records.toggleUserActive(named('last.page')[0]!)
  vi.stubGlobal('fetch', send)
  expect(onServer('last.page')).toMatchObject([{ is_active: false }])
})
