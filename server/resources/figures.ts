import type { ServerScreening } from '../domain/screenings'
import { dayBefore, today as currentDay } from '../times'

const LONGEST_TREND = 90

export const percentOf = (part: number, whole: number): number =>
  whole ? Math.round((part / whole) * 1000) / 10 : 0

const capturedOn = (screenings: readonly ServerScreening[], day: string) =>
  screenings.filter(({ captured_at }) => captured_at?.startsWith(day))

/** Today's and yesterday's screenings; a day is a UTC day, as on the devices. */
export const screeningFigures = (screenings: readonly ServerScreening[]) => ({
  today: capturedOn(screenings, currentDay()),
  yesterday: capturedOn(screenings, dayBefore(1)),
})

/** One entry for each of the last days, the oldest first, the days without travellers among them. */
export function dailySeries(screenings: readonly ServerScreening[], asked: string | undefined) {
  const days = Math.min(Math.max(1, Math.floor(Number(asked)) || 7), LONGEST_TREND)
  const series = new Map(
    Array.from({ length: days }, (_, index) => {
      const date = dayBefore(days - 1 - index)
      return [date, { date, total: 0, symptomatic: 0 }]
    }),
  )
  for (const { captured_at, record_status, symptoms_present } of screenings) {
    const entry = series.get(captured_at?.slice(0, 10) ?? '')
    if (!entry || record_status === 'VOIDED') continue
    entry.total += 1
    entry.symptomatic += symptoms_present
  }
  return [...series.values()]
}
