/*
 * Runs the phone's queue, register and report code against a real server on a temporary directory,
 * and checks what the local database yields once another officer has signed in. Each test writes
 * records straight into the server's database, sets `signedIn`, lets the app pull through its own
 * functions, and then reads the local stores or the state shown. Clock, server and stores are
 * prepared anew before each test, so a test begins with a phone that knows nothing.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { accountsOf } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { openCase, updateCase } from '@server/domain/cases'
import { storeScreening } from '@server/domain/screenings'
import type { Role } from '@/access/roles'
import { newUuid } from '@/core/ids'
import { dbDelete, dbGet, dbGetAll } from '@/db/operations'
import { STORE_KEY_PATHS, STORE_NAMES } from '@/db/schema'
import { takeOverQueueChanges } from '@/frames/referrals/queueChanges'
import { createReferralQueue } from '@/frames/referrals/referralQueue'
import { openRegister } from '@/frames/register/openRegister'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening } from '@/records/primaryScreening'
import { readReferralQueue } from '@/screens/primary/capture/waitingReferrals'
import { NO_FILTERS } from '@/screens/primary/register/filters'
import { primaryRegister } from '@/screens/primary/register/primaryRegister'
import { CASES } from '@/screens/reports/data/sources'
import { NO_FILTERS as ALL_CASES } from '@/screens/secondary/register/caseFilters'
import { caseRegister } from '@/screens/secondary/register/caseRegister'

/* What a phone that goes from hand to hand knows of the server's records. */

const NOON = Date.UTC(2026, 2, 10, 12)

let dataDir: string
let server: RunningServer
let signedIn: object

beforeEach(async () => {
  // Only `Date` is faked: timers and requests to the server run in real time, and moving the clock
  // fires nothing.
  vi.useFakeTimers({ toFake: ['Date'], now: NOON })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  dataDir = mkdtempSync(join(tmpdir(), 'shared-'))
  server = await startServer({ dataDir, testControls: true })
  const kept = new Map<string, string>()
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  // The key is ignored and `signedIn` is read at each call, so `signIn` takes effect at the next
  // read without a new stub.
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  })
  // The server gets a new directory for each test, but the local database does not, so its records
  // are deleted one by one under the key path of their store.
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
})
afterEach(async () => {
  vi.useRealTimers()
  // Closed before its directory is deleted, because the server keeps its data there.
  await server.close()
  rmSync(dataDir, { recursive: true })
})

const minutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
/**
 * Looks in the database of the running server, so it can be called only after `beforeEach`. The
 * `!` relies on an account for each role used here.
 */
const accountOf = (role: Role) =>
  [...accountsOf(server.database).all()].find(({ role_key }) => role_key === role)!
const signIn = (role: Role) => void (signedIn = accountOf(role))

/** Captured by an officer at his point of entry, on another phone. */
function captured(role: Role, name: string, symptomsPresent = true) {
  const values = { direction: 'ENTRY', gender: 'FEMALE', temperature: '', signs: [] } as const
  const screening = buildScreening(accountOf(role), { ...values, name, symptomsPresent })
  // Stored on the server alone: the phone learns of this traveller only by a pull.
  return storeScreening(server.database, buildPrimaryScreeningPayload(screening))
}

it('a traveller who waits is in the queue of the next officer, whoever asked before', async () => {
  captured('POE_PRIMARY', 'Waits at the airport')
  minutesPass(60)
  captured('SCREENER', 'Waits at the border')
  // The screener pulls first and after both captures. If the phone kept one pull position for all
  // officers, the next pull would begin behind the older airport record and never fetch it.
  signIn('SCREENER')
  await takeOverQueueChanges(() => true)
  signIn('POE_SECONDARY')
  await takeOverQueueChanges(() => true)
  const { queue } = await readReferralQueue(accountOf('POE_SECONDARY').poe_code!, 'OPEN', 50)
  expect(queue.map(({ referral }) => referral.traveler_full_name)).toEqual(['Waits at the airport'])
})

/**
 * Takes the list and the count from the same queue, so that a test can hold one against the other.
 * Names are sorted because their order is not what is tested.
 */
async function shownQueue(online: boolean) {
  const queue = createReferralQueue(() => online)
  await queue.loadReferralQueue()
  await queue.refreshIdbStats()
  queue.stop()
  const names = queue.state.rows.map((row) => row.traveler_full_name).sort()
  return { names, open: queue.state.counts?.open }
}

it("counts what a supervisor's queue lists: his district, and whoever the server sent to him", async () => {
  captured('POE_PRIMARY', 'In his district')
  captured('SCREENER', 'Elsewhere')
  // It has no place fields, so nothing in the record itself ties it to a district. Only the fact
  // that the server sent it to an officer can put it in his queue.
  const uncoded = {
    notification_uuid: 'uncoded',
    notification_id: 900,
    traveler_full_name: 'Without a place',
  }
  const answer = { success: true, data: { items: [uncoded], total: 1, pages: 1 } }
  // The administrator's queue brings both travellers onto the phone. The supervisor must later see
  // one of them, though the other is stored beside it.
  signIn('NATIONAL_ADMIN')
  expect(await shownQueue(true)).toEqual({ names: ['Elsewhere', 'In his district'], open: 2 })
  // This first answer reaches the administrator, so the supervisor's count below stays at 1. The
  // same answer, pulled again under the supervisor's own session, raises it to 2.
  server.controls!.disturb({ path: '/referral-queue', body: answer })
  await takeOverQueueChanges(() => true)
  signIn('DISTRICT_SUPERVISOR')
  expect(await shownQueue(false)).toEqual({ names: ['In his district'], open: 1 })
  server.controls!.disturb({ path: '/referral-queue', body: answer })
  await takeOverQueueChanges(() => true)
  expect(await shownQueue(false)).toEqual({ names: ['In his district', 'Without a place'], open: 2 })
})

/**
 * The start date is 30 days before the faked 10 March, in line with the period `30d`.
 */
const readReport = () =>
  CASES.fetchRest(signedIn, { period: '30d', from: '2026-02-08', isWanted: () => true, onPage: () => {} })
async function readRegister() {
  const register = openRegister(caseRegister, { ...ALL_CASES })
  await register.reload()
  await register.changes.pullNow()
}

// Each row fills the phone with cases in a different way before the register is opened. The last
// one also removes the stored sync batches and, after a register read, the local mark of the last
// sync.
it.each<[when: string, before: () => Promise<unknown>]>([
  ['after a report', readReport],
  [
    "after a supervisor's report",
    async () => {
      signIn('DISTRICT_SUPERVISOR')
      await readReport()
      signIn('POE_SECONDARY')
    },
  ],
  [
    'after its mark was cleared',
    async () => {
      await readReport()
      for (const { client_batch_uuid } of await dbGetAll('sync_batches'))
        await dbDelete('sync_batches', client_batch_uuid)
      await readRegister()
      localStorage.removeItem('qb_ssr_last_server_sync')
    },
  ],
])('a register that is opened %s keeps no old state', async (_when, before) => {
  signIn('POE_SECONDARY')
  // Case 0 is opened at 12:00 and each next one a minute earlier, so case 119, the last in the
  // array, dates from 10:01 and lies behind 119 newer ones.
  const cases = Array.from({ length: 120 }, (_, at) =>
    openCase(server.database, {
      client_uuid: newUuid(),
      primary_screening_id: captured('POE_PRIMARY', `Traveller ${at}`).screening.client_uuid,
      opened_by_user_id: accountOf('POE_SECONDARY').id,
      opened_at: new Date(NOON - at * 60_000).toISOString(),
    })!,
  )
  const oldest = cases.at(-1)!
  await before()
  // Makes sure that the old state really is on the phone; without it the final check could pass on
  // a first download.
  expect(await dbGet('secondary_screenings', oldest.client_uuid)).toMatchObject({ case_status: 'OPEN' })
  // The change falls 30 minutes after the first read and 30 minutes before the register is opened,
  // so neither moment can be confused with it.
  minutesPass(30)
  updateCase(server.database, oldest, { case_status: 'IN_PROGRESS' })
  minutesPass(30)
  await readRegister()
  expect(await dbGet('secondary_screenings', oldest.client_uuid)).toMatchObject({
    case_status: 'IN_PROGRESS',
  })
})

it("finds the travellers of the officer's yesterday behind all those of today", async () => {
  // Bogota is five hours behind UTC. Noon UTC is 07:00 there on 10 March, and ten hours earlier is
  // 21:00 on 9 March. In UTC both moments lie on the same day, so only the local calendar gives
  // the expected answer.
  vi.stubEnv('TZ', 'America/Bogota')
  signIn('POE_PRIMARY')
  vi.setSystemTime(NOON - 10 * 3_600_000)
  captured('POE_PRIMARY', 'Yesterday', false)
  vi.setSystemTime(NOON)
  for (let count = 0; count < 150; count += 1) captured('POE_PRIMARY', 'Today', false)
  const register = openRegister(primaryRegister, { ...NO_FILTERS, from: '', to: '', period: 'yesterday' })
  await register.reload()
  expect(register.state.rows.map((row) => row.traveler_full_name)).toEqual(['Yesterday'])
  vi.unstubAllEnvs()
})
