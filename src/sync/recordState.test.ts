// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbDelete, dbGet, dbPut } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { onSyncEvent } from './events'
import { noteServerTime } from './serverTime'
import { inBackoff, inTenantScope, markAttempting, markFailed, markSynced } from './recordState'

const STORE = 'primary_screenings'
const stored = () => dbGet(STORE, 'a')

async function edit(fields: Partial<PrimaryScreening>) {
  const record = (await stored())!
  await dbPut(STORE, { ...record, ...fields, record_version: record.record_version + 1 })
}

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  await dbPut(STORE, makeRecordEnvelope(null, { client_uuid: 'a' }) as PrimaryScreening)
})

describe('an upload', () => {
  it('ends synchronised and up to date', async () => {
    const sent = (await markAttempting(STORE, (await stored())!))!
    expect(sent).toMatchObject({ record_version: 2, sync_attempt_count: 1 })
    await markSynced(STORE, sent, { id: 9 })
    expect(await stored()).toMatchObject({
      id: 9,
      sync_status: 'SYNCED',
      record_version: 2,
      last_synced_record_version: 2,
    })
    expect(await stored()).not.toHaveProperty('sync_retryable')
  })

  it('keeps an edit made while it ran, and leaves it to be sent', async () => {
    const sent = (await markAttempting(STORE, (await stored())!))!
    await edit({ record_status: 'VOIDED' })
    await markSynced(STORE, sent, { id: 9 })
    expect(await stored()).toMatchObject({
      id: 9,
      record_status: 'VOIDED',
      sync_status: 'UNSYNCED',
      record_version: 3,
      last_synced_record_version: 2,
    })
  })

  it('does not forget what another tab has sent meanwhile', async () => {
    const sent = (await markAttempting(STORE, (await stored())!))!
    await edit({ sent: { record_status: 'VOIDED' } })
    await markSynced(STORE, sent, { base: { record_status: 'COMPLETED' } })
    expect(await stored()).toMatchObject({
      base: { record_status: 'COMPLETED' },
      sent: { record_status: 'VOIDED' },
    })
  })

  it('is not begun from an old copy', async () => {
    const events: string[] = []
    const stop = onSyncEvent((event, payload) => events.push(`${event}: ${payload.reason}`))
    const selected = (await stored())!
    await edit({})
    expect(await markAttempting(STORE, selected)).toBeNull()
    await dbDelete(STORE, 'a')
    await markSynced(STORE, selected)
    stop()
    expect(await stored()).toBeNull()
    expect(events).toEqual(['mark-attempting-aborted: concurrent-edit', 'mark-synced-aborted: no-record'])
  })

  it('keeps a record that was saved anew meanwhile, although its version starts again', async () => {
    const sent = (await markAttempting(STORE, (await stored())!))!
    await dbPut(STORE, { ...sent, record_version: 1, sync_status: 'UNSYNCED' })
    await markSynced(STORE, sent, { id: 9 })
    expect(await stored()).toMatchObject({ id: 9, sync_status: 'UNSYNCED' })
  })

  it('that ends after a later one does not take the success back', async () => {
    const first = (await markAttempting(STORE, (await stored())!))!
    const second = (await markAttempting(STORE, first))!
    await markSynced(STORE, second, { id: 9, server_version: 7 })
    await markSynced(STORE, first, { id: 9, server_version: 6 })
    expect(await stored()).toMatchObject({
      sync_status: 'SYNCED',
      last_synced_record_version: 3,
      server_version: 7,
    })
  })

  it("leaves another uploader's success alone when it fails late", async () => {
    const sent = (await markAttempting(STORE, (await stored())!))!
    await markSynced(STORE, sent, { id: 9 })
    await markFailed(STORE, sent, 'Request timed out')
    expect(await stored()).toMatchObject({ id: 9, sync_status: 'SYNCED', last_sync_error: null })
  })
})

it('waits longer after each try, and long after a client error', () => {
  const tried = (sync_attempt_count: number, _4xx_streak = 0) => ({
    client_uuid: 'a',
    sync_status: 'UNSYNCED' as const,
    last_sync_attempt_at: '2026-03-01 10:00:00',
    sync_attempt_count,
    _4xx_streak,
  })
  const after = (ms: number) => Date.parse('2026-03-01T10:00:00Z') + ms
  expect([inBackoff(tried(1), after(1999)), inBackoff(tried(1), after(2000))]).toEqual([true, false])
  expect([inBackoff(tried(40), after(59_999)), inBackoff(tried(40), after(60_000))]).toEqual([true, false])
  expect([inBackoff(tried(1, 1), after(179_999)), inBackoff(tried(1, 1), after(180_000))]).toEqual([
    true,
    false,
  ])
  expect(inBackoff({ ...tried(1), last_sync_attempt_at: 'soon' }, after(0))).toBe(false)
  // The device's clock has been put back since.
  expect(inBackoff(tried(1), after(-86_400_000))).toBe(false)
})

it("measures the wait on the clock that it stamps with, the server's", async () => {
  for (const minutes of [-90, 90]) {
    noteServerTime(toRecordTime(new Date(Date.now() + minutes * 60_000)))
    const sent = (await markAttempting(STORE, (await stored())!))!
    expect(inBackoff(sent)).toBe(true)
    expect(parseRecordTime(sent.updated_at)!.getTime() - Date.now()).toBeCloseTo(minutes * 60_000, -4)
  }
  localStorage.clear()
})

it.each([
  ['QL', 'ql', true],
  ['QL', 'Quelari', true],
  ['QL', null, true],
  ['QL', 'QT', false],
  ['', 'QT', true],
])('a user of %s may send records of %s: %s', (own, theirs, allowed) => {
  sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id: 1, country_code: own }))
  expect(inTenantScope({ country_code: theirs })).toBe(allowed)
  sessionStorage.clear()
  expect(inTenantScope({ country_code: theirs })).toBe(false)
})
