/*
 * Checks the wording and tone of engine events and the rounding of ages, each against a table of
 * cases. The ages are measured from a fixed moment, so the real clock has no say.
 */
import { expect, it } from 'vitest'
import { describeEvent, eventTone } from './engineEvents'
import { relativeAge } from './syncFigures'

/**
 * Deferred records have no wording of their own: the first case has three of them and still reads
 * "no work".
 */
const tally = (pushed: number, errored: number, deferred = 0) => ({ pushed, errored, deferred })

it.each([
  ['flush-end', { reason: 'kick', stats: { primary: tally(0, 0, 3) } }, 'no work', 'ok'],
  [
    'flush-end',
    { stats: { primary: tally(2, 1), alerts: tally(0, 1) } },
    'primary: pushed 2 · alerts: failed 1',
    'ok',
  ],
  ['primary-synced', { client_uuid: '07015dd1-aa', server_id: 35 }, '07015dd1 → 35', 'ok'],
  ['mark-synced-aborted', { client_uuid: '07015dd1-aa', reason: 'no-record' }, '07015dd1', 'ok'],
  ['http-error', { client_uuid: '07015dd1-aa', status: 503 }, '07015dd1', 'neutral'],
  [
    'flush-skipped',
    { reason: 'SyncCenter:after-reset', why: 'offline' },
    'SyncCenter:after-reset',
    'warning',
  ],
  ['reset-stale-done', { resetCount: 2 }, '', 'neutral'],
])('tells %s %j as "%s"', (event, payload, text, tone) => {
  const told = { event, payload, at: '2026-03-01 10:00:00' }
  expect([describeEvent(told), eventTone(told)]).toEqual([text, tone])
})

it.each([
  [30, 'just now'],
  [90, '2m ago'],
  [5400, '2h ago'],
  [129_600, '2d ago'],
])('tells %i seconds as "%s"', (seconds, text) => {
  const now = Date.parse('2026-03-05T10:00:00Z')
  // This gives the stamp the form of a stored time, "2026-03-05 09:58:30" for 90 seconds, which is
  // in UTC but doesn't say so.
  const stamp = new Date(now - seconds * 1000).toISOString().slice(0, 19).replace('T', ' ')
  expect(relativeAge(stamp, now)).toBe(text)
})
