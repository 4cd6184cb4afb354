import { expect, it, vi } from 'vitest'
import { queueBoard } from './queueBoard'
import { inQueueOrder, toQueueRow, type QueueRow } from '@/frames/referrals/queueRow'
import { queueScope } from '@/frames/referrals/queueScope'
import { countText, degreesText, degreesTone } from './queueWords'
import { mirrorRow, type ReferralItem } from '@/frames/referrals/serverReferrals'
import { damageReasonText } from '@/frames/referrals/storedReferrals'

vi.stubGlobal('sessionStorage', { getItem: () => null })

const row = (notification_uuid: string, item: ReferralItem = {}): QueueRow =>
  toQueueRow(mirrorRow({ ...item, notification_uuid }))

it('finds the referrals that name a point of entry in words', () => {
  const poes = [{ poe_code: 'QL-1', poe_name: 'Orvane Airport' }]
  vi.stubGlobal('POE_MAIN', { poes })
  const isSeen = queueScope({ role_key: 'POE_SECONDARY', poe_code: 'QL-1' })
  expect(['QL-1', 'Orvane Airport', 'QL-2', ''].map((poe_code) => isSeen({ poe_code }))).toEqual([
    true,
    true,
    false,
    false,
  ])
})

it('leaves no waiting traveller out of the board, the longest waiting emergency first', () => {
  const at = (hour: number) => ({ notification_created_at: `2026-03-10 0${hour}:00:00` })
  const rows = inQueueOrder([
    row('late emergency', { priority: 'CRITICAL', ...at(9) }),
    row('closed', { priority: 'CRITICAL', notification_status: 'CLOSED', ...at(9) }),
    row('early emergency', { priority: 'CRITICAL', ...at(7) }),
    row('unknown priority', {
      priority: 'URGENT' as never,
      traveler_full_name: 'Ada Merrow',
      gender: 'FEMALE',
    }),
    row('normal', { ...at(8) }),
  ])
  const uuids = (found: readonly QueueRow[]) => found.map((each) => each.notification_uuid)
  const board = queueBoard(rows, 'ALL', '')
  expect(uuids(board.critical)).toEqual(['early emergency', 'late emergency'])
  expect(uuids(board.normal)).toEqual(['normal', 'unknown priority'])
  expect(uuids(queueBoard(rows, 'OPEN', 'merrow FEM').found)).toEqual(['unknown priority'])
})

it.each([
  ['HTTP 422: gender', 4, 'Invalid data — schema or validation mismatch'],
  ['Request Timeout', 12, 'Persistent network timeout — check connectivity'],
  [null, 12, 'Exceeded 12 retry attempts'],
  ['Disk full', 3, 'Disk full'],
  [null, 3, 'Unknown sync failure'],
])('the failure %j after %i attempts reads as %j', (error, attempts, reason) => {
  expect(damageReasonText(error, attempts)).toBe(reason)
})

it('writes counts short and temperatures in their own unit', () => {
  expect([null, 999, 1000, 1250, 2_000_000].map(countText)).toEqual(['0', '999', '1K', '1.3K', '2M'])
  const hot = row('hot', { temperature_value: '102.20' as never, temperature_unit: 'F' })
  expect([degreesText(hot), degreesTone(hot)]).toEqual(['102.2°F', 'critical'])
  expect(degreesTone({ temperature_value: 99.5, temperature_unit: 'F' })).toBe('high')
  const asText = '38.70' as unknown as number
  expect(degreesText({ temperature_value: asText, temperature_unit: 'C' })).toBe('38.7°C')
})
