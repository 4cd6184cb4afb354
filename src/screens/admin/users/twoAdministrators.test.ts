import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { accountsOf, findAccount, type Account } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { openPhone } from '@/testing/phones'
import type { UserForm } from './userForm'

const load = async () => {
  const { createUserRecords } = await import('./userRecords')
  const { userFormOf } = await import('./userForm')
  const { entriesOf } = await import('./accountWords')
  const { flushAll } = await import('@/sync/engine')
  const records = createUserRecords({ toast: () => {}, isOnline: () => true, filter: () => ({}) })
  const named = (username: string) => records.state.rows.filter((row) => row.username === username)
  return {
    records,
    named,
    entriesOf,
    flushAll,
    /** The form of an account as the list shows it; `save` with what was typed into it since. */
    edit: (username: string) => {
      const opened = userFormOf(named(username)[0]!, (code) => code)
      return (typed: Partial<UserForm>) => records.saveUser({ ...opened, ...typed }, opened)
    },
  }
}
type Phone = Awaited<ReturnType<typeof openPhone<Awaited<ReturnType<typeof load>>>>>

const dataDir = mkdtempSync(join(tmpdir(), 'two-administrators-'))
let server: RunningServer
let first: Phone
let second: Phone

const accounts = () => accountsOf(server.database)
const onServer = (username: string) => findAccount(server.database, username)!
const put = (account: Account) => server.database.write(accounts().change(account))

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('navigator', { onLine: true })
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  const colleague = { ...onServer('national_admin'), id: accounts().newId(), username: 'second', email: '' }
  put(colleague)
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

let count = 0
let ada: string
/** Two administrators, and an officer whom both phones list. */
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  server.controls!.reset()
  ada = `ada${(count += 1)}`
  put({
    ...onServer('screener'),
    id: accounts().newId(),
    username: ada,
    full_name: 'Ada Ferrow',
    email: '',
    phone: '1',
    created_at: `2026-03-01 10:00:0${count}`,
  })
  first = await openPhone(load, onServer('national_admin'))
  second = await openPhone(load, onServer('second'))
  for (const phone of [first, second]) await phone(({ records }) => records.loadUsers())
})
const failNext = (times = 1) =>
  server.controls!.disturb({ path: '/users/', method: 'PATCH', status: 503, times })

it('each changes what he touched: a phone number undoes no block and gives back no role', async () => {
  const save = await first(async ({ edit }) => edit(ada))
  await second(async ({ edit }) => edit(ada)({ is_active: false, role_key: 'POE_DATA_OFFICER' }))
  await first(() => save({ phone: '2' }))
  expect(onServer(ada)).toMatchObject({ is_active: false, role_key: 'POE_DATA_OFFICER', phone: '2' })

  // Who touches the switch means it, wherever it stood.
  await first(async ({ records, named }) => records.toggleUserActive(named(ada)[0]!))
  expect(onServer(ada)).toMatchObject({ is_active: true, role_key: 'POE_DATA_OFFICER', phone: '2' })
})

it('the later of two opposite changes holds, and its author reads what it replaced', async () => {
  failNext()
  await first(async ({ edit }) => edit(ada)({ phone: '2', email: 'ada@example.org' }))
  await second(async ({ edit }) => edit(ada)({ phone: '3', full_name: 'Ada Marlow' }))
  await first(({ records }) => records.uploadAllPendingUsers())
  expect(onServer(ada)).toMatchObject({ phone: '2', full_name: 'Ada Marlow', email: 'ada@example.org' })
  await first(async ({ records, named, entriesOf }) => {
    expect(entriesOf(named(ada)[0]!.overruled!)).toBe('Phone “3”')
    await records.forgetOverruled(named(ada)[0]!)
    expect(named(ada)).toMatchObject([{ sync_status: 'SYNCED', overruled: null }])
  })
})

it('a block that could not be sent is carried by the sync engine, when the screen is long gone', async () => {
  failNext()
  await first(async ({ records, named }) => {
    await records.toggleUserActive(named(ada)[0]!)
    records.stop()
  })
  expect(onServer(ada).is_active).toBe(true)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  await first(({ flushAll }) => flushAll())
  vi.useRealTimers()
  expect(onServer(ada).is_active).toBe(false)
})

it('after a restore the change goes to the person, not to whoever has got the number', async () => {
  failNext()
  await first(async ({ edit }) => edit(ada)({ phone: '2' }))
  const lost = onServer(ada)
  const stranger = {
    ...lost,
    username: `bob${count}`,
    full_name: 'Bob Halden',
    created_at: '2026-03-02 08:00:00',
  }
  put(stranger)
  const again = { ...lost, id: accounts().newId(), created_at: '2026-03-02 09:00:00' }
  put(again)
  await first(({ records }) => records.uploadAllPendingUsers())
  expect(accounts().get(lost.id)).toMatchObject({ full_name: 'Bob Halden', phone: '1' })
  expect(onServer(ada)).toMatchObject({ id: again.id, phone: '2' })

  // Gone altogether, it is told, and nobody else is written to.
  failNext()
  await first(async ({ edit }) => edit(ada)({ phone: '3' }))
  put({ ...again, username: `eve${count}`, full_name: 'Eve Okart', created_at: '2026-03-03 08:00:00' })
  await first(async ({ records, named }) => {
    await records.uploadAllPendingUsers()
    expect(named(ada)).toMatchObject([
      {
        id: null,
        phone: '3',
        sync_status: 'FAILED',
        last_sync_error: expect.stringContaining('no longer lists'),
      },
    ])
    expect(named(`eve${count}`)).toHaveLength(1)
    expect(named(`bob${count}`)).toHaveLength(1)
  })
  expect(accounts().get(again.id)).toMatchObject({ full_name: 'Eve Okart', phone: '1' })
})
