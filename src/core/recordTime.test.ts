import { describe, expect, it } from 'vitest'
import { formatCalendarDate, localMinuteToRecordTime, parseRecordTime, toRecordTime } from './recordTime'

// A zone east of UTC, where a wrong reading shows.
process.env.TZ = 'Africa/Nairobi'

describe('record times', () => {
  it.each([
    ['2026-03-01 10:00:00', '2026-03-01T10:00:00.000Z'],
    ['2026-03-01T10:00:00', '2026-03-01T10:00:00.000Z'],
    ['2026-03-01T10:00:00+03:00', '2026-03-01T07:00:00.000Z'],
    ['2026-03-01T10:00:00.250Z', '2026-03-01T10:00:00.250Z'],
    ['2026-03-01', '2026-02-28T21:00:00.000Z'],
  ])('reads %s as %s', (text, instant) => {
    expect(parseRecordTime(text)?.toISOString()).toBe(instant)
  })

  it.each([null, undefined, '', 'soon', '2026-02-31', '2026-13-01 10:00:00', {}])(
    'gives null for %s',
    (value) => {
      expect(parseRecordTime(value)).toBeNull()
    },
  )

  it('never shifts a calendar day', () => {
    expect(formatCalendarDate('2026-03-01')).toBe('01 Mar 2026')
    expect(formatCalendarDate('2026-03-01T00:00:00.000Z')).toBe('01 Mar 2026')
  })

  it('takes what an officer chooses as his own time', () => {
    expect(['2026-03-01T13:00', ''].map(localMinuteToRecordTime)).toEqual(['2026-03-01 10:00:00', ''])
  })

  it('writes what it reads', () => {
    expect(toRecordTime(parseRecordTime('2026-03-01 10:00:07')!)).toBe('2026-03-01 10:00:07')
  })
})
