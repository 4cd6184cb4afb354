/*
 * Turns screening rows into the totals, charts and rankings of the screening report.
 * countScreenings prepares its filter with screeningTest and returns add and result, which share
 * one set of counters. Every row goes through add; result then derives the rate, the peak hour and
 * the shares from what has been counted. One counter serves one run: its filters and clock are
 * fixed at creation, and the lists in the result are its own, not copies.
 */
import { lastDays, periodStart } from '../data/period'
import type { ScreeningRow } from '../data/rows'
import { createRanking, percentOf, type Ranked } from './ranking'

export interface ScreeningFilters {
  period: string
  poe: string
  direction?: string
  /** "1" with symptoms, "0" without. */
  symptoms?: string
  gender?: string
}

export interface ScreeningFigures {
  total: number
  symptomatic: number
  asymptomatic: number
  febrile: number
  /** Those whose referral was recorded with the screening. */
  referred: number
  male: number
  female: number
  /** Share of the symptomatic in per cent. */
  rate: number
  hours: { hour: string; total: number; symptomatic: number }[]
  /** "08:00", or "—" when no screening tells its time. */
  peakHour: string
  peakHourCount: number
  days: { date: string; total: number; febrile: number }[]
  /** Shares are of the symptomatic travellers. */
  symptoms: Ranked[]
  /** The marked ones are symptomatic. */
  poes: Ranked[]
}

/**
 * An empty filter lets everything pass, and so does a missing time, whatever the period. Someone
 * whose symptoms were not recorded matches neither "1" nor "0".
 */
export function screeningTest(filters: ScreeningFilters, now = Date.now()) {
  const { poe, direction, symptoms, gender } = filters
  const start = periodStart(filters.period, now)
  return (row: ScreeningRow): boolean =>
    (!start || row.time === null || row.time >= start) &&
    (!poe || row.poe === poe) &&
    (!direction || row.direction === direction) &&
    (!symptoms || row.symptomatic === (symptoms === '1')) &&
    (!gender || row.gender === gender)
}

/** Counts screenings one by one, so that thousands of them can be counted in slices. */
export function countScreenings(filters: ScreeningFilters, now = Date.now()) {
  const passes = screeningTest(filters, now)
  const counts = { total: 0, symptomatic: 0, asymptomatic: 0, febrile: 0, referred: 0, male: 0, female: 0 }
  const hours = Array.from({ length: 24 }, (_, hour) => ({
    hour: String(hour).padStart(2, '0'),
    total: 0,
    symptomatic: 0,
  }))
  const days = lastDays(14, now).map((date) => ({ date, total: 0, febrile: 0 }))
  // Shares its day objects with `days`, so counting through the map fills the list and keeps its
  // order.
  const dayOf = new Map(days.map((day) => [day.date, day]))
  const symptoms = createRanking()
  const poes = createRanking()

  function add(row: ScreeningRow): void {
    if (!passes(row)) return
    const { time, febrile } = row
    const symptomatic = row.symptomatic === true
    counts.total += 1
    counts.symptomatic += Number(symptomatic)
    // A missing answer counts in neither group, so the two can add up to less than the total.
    counts.asymptomatic += Number(row.symptomatic === false)
    counts.febrile += Number(febrile)
    counts.referred += Number(row.referred)
    const gender = row.gender.toUpperCase()
    counts.male += Number(gender === 'MALE')
    counts.female += Number(gender === 'FEMALE')
    if (row.hour !== null) {
      const hour = hours[row.hour]!
      hour.total += 1
      hour.symptomatic += Number(symptomatic)
    }
    // A row older than the fourteen days finds no entry here but stays in the totals.
    const day = dayOf.get(row.day)
    if (day) {
      day.total += 1
      day.febrile += Number(febrile)
    }
    if (symptomatic) for (const code of row.symptoms) symptoms.add(code, time)
    poes.add(row.poe || 'Unknown', time, symptomatic)
  }

  function result(): ScreeningFigures {
    const peakHourCount = Math.max(...hours.map(({ total }) => total))
    // Of several equally busy hours the earliest wins: with 5 at 08 and 5 at 14 it is 08. If all
    // are zero this finds 00, which is why the result checks the count before naming an hour.
    const peak = hours.find(({ total }) => total === peakHourCount)!
    return {
      ...counts,
      rate: percentOf(counts.symptomatic, counts.total),
      hours,
      peakHour: peakHourCount ? `${peak.hour}:00` : '—',
      peakHourCount,
      days,
      symptoms: symptoms.top(8, counts.symptomatic),
      poes: poes.top(),
    }
  }
  return { add, result }
}
