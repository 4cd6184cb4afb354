// @vitest-environment happy-dom
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbGet, dbPut, dbPutBatch } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { readFigures } from './captureFigures'
import { readRecordsPage, type RecordsFilter } from './recordsPage'
import { useFigures } from './useCaptureFigures'
import { readReferralQueue } from './waitingReferrals'

const POE = 'QL-A-001'
const TODAY = '2026-05-30'

const screening = (client_uuid: string, fields: Partial<PrimaryScreening> = {}) =>
  makeRecordEnvelope({ poe_code: POE }, {
    client_uuid,
    captured_at: `${TODAY} 08:00:00`,
    symptoms_present: 0,
    sync_status: 'SYNCED',
    traveler_direction: 'ENTRY',
    record_status: 'COMPLETED',
    ...fields,
  } as Partial<PrimaryScreening>) as PrimaryScreening

const referral = (client_uuid: string, fields: Partial<ReferralNotification> = {}) =>
  ({
    client_uuid,
    poe_code: POE,
    status: 'OPEN',
    priority: 'NORMAL',
    primary_screening_id: 'none',
    created_at: `${TODAY} 08:00:00`,
    sync_status: 'SYNCED',
    record_version: 1,
    ...fields,
  }) as ReferralNotification

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  await dbPutBatch(STORES.PRIMARY_SCREENINGS, [
    screening('sick', { symptoms_present: 1, id: 41, traveler_full_name: 'Jane Doe' }),
    screening('waiting', { sync_status: 'UNSYNCED', captured_at: `${TODAY} 09:00:00` }),
    screening('void', { record_status: 'VOIDED', sync_status: 'UNSYNCED' }),
    screening('refused', { sync_status: 'FAILED', captured_at: '2026-05-24 23:59:59' }),
    screening('week-old', { captured_at: '2026-05-23 10:00:00' }),
    screening('elsewhere', { poe_code: 'QL-B-002', sync_status: 'UNSYNCED' }),
  ])
  await dbPutBatch(STORES.NOTIFICATIONS, [
    referral('late', { created_at: `${TODAY} 10:00:00` }),
    referral('early', { primary_screening_id: '41' }),
    referral('urgent', { priority: 'CRITICAL', primary_screening_id: 'sick' }),
    referral('unrated', {
      priority: undefined,
      created_at: `${TODAY} 11:00:00`,
      traveler_full_name: 'From another phone',
    }),
    referral('closed', { status: 'CLOSED' }),
    referral('dismissed', { deleted_at: TODAY }),
    referral('elsewhere', { poe_code: 'QL-B-002' }),
  ])
})

it('counts the point of entry, and keeps up with what changes', async () => {
  const before = { today: 2, symptomatic: 1, synced: 1, pending: 3, queue: 4 }
  expect(await readFigures(POE, TODAY)).toEqual(before)

  const waiting = (await dbGet(STORES.PRIMARY_SCREENINGS, 'waiting'))!
  await dbPut(STORES.PRIMARY_SCREENINGS, { ...waiting, sync_status: 'SYNCED' })
  await dbPut(STORES.NOTIFICATIONS, referral('late', { status: 'IN_PROGRESS' }))
  expect(await readFigures(POE, TODAY)).toEqual({ ...before, synced: 2, pending: 2, queue: 3 })
  await dbPut(STORES.PRIMARY_SCREENINGS, waiting)
  await dbPut(STORES.NOTIFICATIONS, referral('late', { created_at: `${TODAY} 10:00:00` }))
})

it('counts anew when the day turns, although nobody is screened', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'], now: Date.parse(`${TODAY}T23:59:00Z`) })
  sessionStorage.setItem('AUTH_DATA', JSON.stringify({ poe_code: POE }))
  let screen!: ReturnType<typeof useFigures>
  const app = createApp({
    setup() {
      screen = useFigures()
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await screen.loadStats()
  expect(screen.figures.value).toMatchObject({ today: 2, pending: 3 })
  vi.advanceTimersByTime(70_000)
  await vi.waitFor(() => expect(screen.figures.value).toMatchObject({ today: 0, pending: 3 }))
  app.unmount()
  vi.useRealTimers()
})

describe('the list of records', () => {
  const all: RecordsFilter = { days: [TODAY, TODAY], symptoms: 'ALL', sync: 'ALL', direction: 'ALL' }
  const keysOf = async (filter: Partial<RecordsFilter>) =>
    (await readRecordsPage(POE, { ...all, ...filter }, 0)).records.map(({ client_uuid }) => client_uuid)

  it.each<[string, Partial<RecordsFilter>, string[]]>([
    ['today, the latest first', {}, ['waiting', 'void', 'sick']],
    ['symptoms', { symptoms: 'YES' }, ['sick']],
    ['what waits, but not what was refused', { sync: 'UNSYNCED', days: null }, ['waiting', 'void']],
    ['seven days', { days: ['2026-05-24', TODAY] }, ['waiting', 'void', 'sick', 'refused']],
    ['every day', { days: null }, ['waiting', 'void', 'sick', 'refused', 'week-old']],
    ['a direction', { direction: 'EXIT' }, []],
  ])('shows %s', async (_name, filter, keys) => {
    expect(await keysOf(filter)).toEqual(keys)
  })

  it('comes in pages of 50', async () => {
    const days = ['2026-01-01', '2026-01-01'] as const
    const many = Array.from({ length: 51 }, (_, at) =>
      screening(`page-${at}`, { captured_at: `2026-01-01 10:00:${String(at).padStart(2, '0')}` }),
    )
    await dbPutBatch(STORES.PRIMARY_SCREENINGS, many)
    const second = await readRecordsPage(POE, { ...all, days }, 1)
    expect(second).toMatchObject({ total: 51, records: [{ client_uuid: 'page-0' }] })
  })

  it('reads on from where the last page ended, though travellers arrive meanwhile', async () => {
    const days = ['2026-01-02', '2026-01-02'] as const
    const record = (at: number, second: number) =>
      screening(`on-${at}`, { captured_at: `2026-01-02 10:00:${String(second).padStart(2, '0')}` })
    // Three a second, so that a page ends within one.
    const many = Array.from({ length: 130 }, (_, at) => record(at, Math.floor(at / 3)))
    await dbPutBatch(STORES.PRIMARY_SCREENINGS, many)
    const shown = []
    for (const page of [0, 1, 2]) {
      shown.push(...(await readRecordsPage(POE, { ...all, days }, page)).records)
      await dbPut(STORES.PRIMARY_SCREENINGS, record(500 + page, 59))
    }
    expect(shown.map(({ client_uuid }) => client_uuid).sort()).toEqual(
      many.map(({ client_uuid }) => client_uuid).sort(),
    )
  })
})

it('puts urgent referrals first and finds their travellers, by whichever id they name', async () => {
  const { total, queue } = await readReferralQueue(POE, 'OPEN', 50)
  expect(total).toBe(4)
  expect(
    queue.map(({ referral, traveller }) => [referral.client_uuid, traveller.traveler_full_name]),
  ).toEqual([
    ['urgent', 'Jane Doe'],
    ['late', undefined],
    ['early', 'Jane Doe'],
    ['unrated', 'From another phone'],
  ])
  expect((await readReferralQueue(POE, 'ALL', 1)).total).toBe(5)
})
