/*
 * Runs the complete diagnosis against a server started for these tests on a temporary folder, with
 * a session whose user can be swapped. A helper collects the results by title and lists those that
 * are not ok; the tests then damage records, answers or the database and compare. They share the
 * server, the database and the user, so their order matters: the first expects an undamaged start,
 * and a later one leaves nobody signed in.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbGet, dbPut } from '@/db/operations'
import type { StoredFollowup } from '@/db/alertTypes'
import type { CaseAlert } from '@/db/recordTypes'
import { diagnose, judgeSchema, type CheckResult } from './diagnostics'

const officer = { id: 6, username: 'poe_secondary', role_key: 'POE_SECONDARY', poe_code: 'QL-KESTREL-001' }
let signedIn: object = officer
const dataDir = mkdtempSync(join(tmpdir(), 'diagnostics-'))
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  // The user is turned into text at each read, so assigning signedIn is enough to change who is
  // signed in.
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterAll(async () => {
  // The server is closed before its data folder is removed from under it.
  await server.close()
  rmSync(dataDir, { recursive: true })
})

async function check(isOnline = true) {
  const results = new Map<string, CheckResult>()
  for await (const result of diagnose(isOnline)) results.set(result.title, result)
  return {
    results,
    troubles: [...results.values()].flatMap(({ title, status }) =>
      status === 'ok' ? [] : [`${title}: ${status}`],
    ),
  }
}

it('finds what is wrong with the records, and mends what can be mended', async () => {
  expect((await check()).troubles).toEqual([])

  // A record marked as synced that has no server id is just what the sync-state check looks for.
  const alert = makeRecordEnvelope(officer, { sync_status: 'SYNCED', alert_code: 'VHF' }) as CaseAlert
  await dbPut('alerts', alert)
  // Two follow-ups name the same missing alert and count as two orphans. The one with an existing
  // alert and the one with no alert at all don't count, hence the 2 expected below.
  for (const alert_client_uuid of ['gone', 'gone', alert.client_uuid, null])
    await dbPut('alert_followups', {
      ...makeRecordEnvelope(officer),
      alert_client_uuid,
    } as unknown as StoredFollowup)
  // An empty text is a valid key for the database, so this record can be stored and then found by
  // the check of the keys.
  await dbPut('aggregated_submissions', {
    client_uuid: '',
    sync_status: 'UNSYNCED',
  } as AggregatedSubmission)

  const { results, troubles } = await check()
  // Troubles come in the order in which the checks run, so this comparison covers the order as
  // well.
  expect(troubles).toEqual([
    'Parent-child coherence: warn',
    'Idempotency keys present: fail',
    'Sync-state coherence: warn',
  ])
  expect(results.get('Parent-child coherence')?.detail).toMatch(/^2 follow-up/)
  await results.get('Sync-state coherence')!.fix!.run()
  expect(await dbGet('alerts', alert.client_uuid)).toMatchObject({
    sync_status: 'UNSYNCED',
    record_version: 2,
  })
  // Only this trouble can be mended here; the orphans and the empty key are still reported.
  expect((await check()).troubles).not.toContain('Sync-state coherence: warn')
})

it.each([
  [{ status: 500 }, true, 'warn', 'HTTP 500 · server responded but not OK'],
  [{ body: '<title>Please log in</title>' }, true, 'warn', 'HTTP 200 · server responded but not OK'],
  [{ drop: 'before' as const }, true, 'fail', expect.stringContaining('Could not reach http://127.0.0.1')],
  [{}, false, 'warn', 'Device is offline — skipping server check.'],
])('judges a server that answers %j, online %s, as %s', async (answer, isOnline, status, detail) => {
  // What the previous row did to the server has to be undone first, or it would carry over into
  // this one.
  server.controls!.reset()
  server.controls!.disturb({ path: '/home/summary', ...answer })
  const { results } = await check(isOnline)
  expect(results.get('Server reachability')).toMatchObject({ status, detail })
})

it('goes on when nobody is signed in and the database is broken', async () => {
  signedIn = {}
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new Error('The disk is full')
  })
  const { results } = await check()
  // Every check still gives a result, though several of them throw.
  expect(results.size).toBe(8)
  expect(results.get('Authenticated session')?.status).toBe('fail')
  expect(results.get('Quarantine status')?.detail).toBe('Scan failed: The disk is full')
  expect(results.get('IndexedDB connectivity')?.detail).toBe('IndexedDB error: The disk is full')
})

it('asks for a reload when the database is too old', () => {
  // Seventeen is the lowest version accepted, so it passes and sixteen fails. An unknown version
  // only warns.
  expect([17, 16, null].map((version) => judgeSchema(version).status)).toEqual(['ok', 'fail', 'warn'])
})
