/*
 * Answers the home screen's request for recent events with one feed merged from five kinds of
 * records. The route bounds the requested length, and recentEvents takes up to that many visible
 * rows of each kind, gives each a title and possibly a risk, then sorts the mixture by time and
 * cuts it again. The reader's scope comes from forReader as the predicate `sees`.
 */
import type { ScopeCodes } from '@/db/recordTypes'
import { accepted } from '../answers'
import { alertsOf } from '../domain/alerts'
import { casesOf } from '../domain/cases'
import { forReader, type Sees } from '../domain/scope'
import { referralsOf, screeningsOf } from '../domain/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import type { Row, Table } from '../store/table'
import { minutesSince } from '../times'
import { aggregatedOf } from './aggregated'

const MOST_EVENTS = 50

interface Told {
  title: string
  risk?: string | null
}
type Eventful = Row & ScopeCodes & { client_uuid: string; created_at: string; updated_at: string }

const REFERRAL_TITLES = {
  OPEN: 'Referral waiting',
  IN_PROGRESS: 'Referral taken up',
  CLOSED: 'Referral closed',
}

/** The latest events of an area. Travellers stay unnamed: the feed is read over shoulders. */
function recentEvents(database: Database, sees: Sees, limit: number) {
  // The scope filter has to run before the cut, or rows outside the reader's area would use up
  // places. Cutting each kind to `limit` loses nothing, provided latestBy gives the newest first:
  // no single kind can fill more than `limit` places of the final feed.
  const latest = <T extends Eventful>(
    type: string,
    table: Table<T>,
    by: 'created_at' | 'updated_at',
    tell: (row: T) => Told,
  ) =>
    table
      .latestBy(by)
      .filter(sees)
      .slice(0, limit)
      .map((row) => ({ type, row, at: row[by], ...tell(row) }))

  // Primary screenings are dated by creation and the other kinds by their last change, so an old
  // referral that was just closed rises again. With a limit of 15, up to 75 rows are sorted here
  // and 15 remain.
  return [
    ...latest('primary', screeningsOf(database), 'created_at', ({ symptoms_present }) => ({
      title: symptoms_present ? 'Traveller screened, symptomatic' : 'Traveller screened',
    })),
    ...latest('referral', referralsOf(database), 'updated_at', ({ status, priority }) => ({
      title: REFERRAL_TITLES[status],
      risk: status === 'CLOSED' ? null : priority,
    })),
    ...latest('secondary', casesOf(database), 'updated_at', ({ case_status, risk_level }) => ({
      title: `Investigation ${case_status.toLowerCase().replace('_', ' ')}`,
      risk: risk_level,
    })),
    ...latest('alert', alertsOf(database), 'updated_at', ({ alert_title, alert_code, risk_level }) => ({
      title: alert_title ?? alert_code ?? 'Alert',
      risk: risk_level,
    })),
    ...latest('aggregated', aggregatedOf(database), 'updated_at', () => ({
      title: 'Aggregated report submitted',
    })),
  ]
    .sort((a, b) => b.at.localeCompare(a.at))
    .slice(0, limit)
    .map(({ type, row, at, title, risk = null }) => ({
      type,
      entity_uuid: row.client_uuid,
      risk_level: risk,
      title,
      subtitle: row.poe_code ?? '',
      age_minutes: minutesSince(at),
    }))
}

export const activity: Resource = (api, { database }) => {
  api.get(
    '/home/activity',
    forReader(database, (c, sees) => {
      // A missing, unreadable or zero limit becomes 15, because `||` replaces NaN and 0 alike; -3
      // becomes 1 and 200 becomes 50.
      const limit = Math.min(Math.max(1, Number(c.req.query('limit')) || 15), MOST_EVENTS)
      return accepted(c, { events: recentEvents(database, sees, limit) })
    }),
  )
}
