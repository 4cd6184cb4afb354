import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { alertsOf } from '../records/alerts'
import {
  caseOfReferral,
  casesOf,
  findReferral,
  isCaseStatus,
  LIST_NAMES,
  openCase,
  updateCase,
  type ServerCase,
} from '../records/cases'
import { text } from '../records/fields'
import { forReader } from '../records/scope'
import { referralsOf, screeningsOf } from '../records/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { screeningItem } from './primaryRecords'
import { referralRecord } from './referralQueue'

/** A case with its lists and everything that it hangs on. */
export function caseDetail(database: Database, held: ServerCase) {
  const { referral_id, screening_id, ...fields } = held
  const opener = accountsOf(database).get(held.opened_by_user_id ?? 0)
  const screening = screeningsOf(database).get(screening_id)!
  const alert = alertsOf(database).where('case_id', held.id).at(-1)
  const lists = LIST_NAMES.map((name) => [
    name,
    held[name].map((row) => ({
      ...row,
      secondary_screening_id: held.client_uuid,
      sync_status: 'SYNCED',
    })),
  ])
  return {
    ...fields,
    ...(Object.fromEntries(lists) as Pick<ServerCase, (typeof LIST_NAMES)[number]>),
    samples: [],
    notification_id: referral_id,
    primary_screening_id: screening.client_uuid,
    created_by_user_id: held.opened_by_user_id,
    sync_status: 'SYNCED',
    opener_name: opener?.full_name ?? null,
    opener_role: opener?.role_key ?? null,
    notification: referralRecord(database, referralsOf(database).get(referral_id)!),
    primary_screening: screeningItem(database, screening),
    alert: alert
      ? {
          alert_code: alert.alert_code,
          status: alert.status,
          routed_to_level: alert.routed_to_level,
          risk_level: alert.risk_level,
        }
      : null,
  }
}

export const secondaryScreenings: Resource = (api, { database }) => {
  api.post('/secondary-screenings', async (c) => {
    const body = await bodyOf(c)
    if (!text(body.client_uuid)) return invalid(c, { client_uuid: ['The client_uuid is missing.'] })
    const opened = openCase(database, body)
    if (!opened) return invalid(c, { notification_id: ['No referral of this case is known.'] })
    const { id, client_uuid, case_status, record_version } = opened
    return accepted(c, { id, client_uuid, case_status, record_version }, 'Case stored.')
  })

  api.post('/secondary-screenings/:id/sync', async (c) => {
    const body = await bodyOf(c)
    const held = casesOf(database).get(Number(c.req.param('id')))
    if (!held) return refused(c, 404, 'There is no such case.')
    if (text(body.case_status) && !isCaseStatus(body.case_status))
      return invalid(c, { case_status: ['This is no case status.'] })

    const outcome = updateCase(database, held, body)
    if ('conflict' in outcome) return refused(c, 409, outcome.conflict)
    const isStale = 'stale' in outcome
    const stored = isStale ? outcome.stale : outcome.stored
    const { id, case_status, record_version } = stored
    const child_tables_sync = Object.fromEntries(LIST_NAMES.map((name) => [name, stored[name].length]))
    return accepted(
      c,
      { id, case_status, record_version },
      isStale ? 'The server holds a newer copy of this case.' : 'Case stored.',
      { meta: { stale_write: isStale, stored_version: record_version, child_tables_sync } },
    )
  })

  api.get(
    '/secondary-screenings/by-notification/:uuid',
    forReader(database, (c, sees) => {
      const found = caseOfReferral(database, findReferral(database, c.req.param('uuid')))
      return found && sees(found)
        ? accepted(c, caseDetail(database, found))
        : refused(c, 404, 'This referral has no case.')
    }),
  )

  const readCase = forReader(database, (c, sees) => {
    const held = casesOf(database).get(Number(c.req.param('id')))
    return held && sees(held)
      ? accepted(c, caseDetail(database, held))
      : refused(c, 404, 'There is no such case.')
  })

  api.get('/secondary-screenings/:id', (c) => {
    if (c.req.query('user_id')) return readCase(c)
    // After a refused status change the case form asks without naming its user: it learns the state only.
    const held = casesOf(database).get(Number(c.req.param('id')))
    if (!held) return refused(c, 404, 'There is no such case.')
    const { id, client_uuid, case_status, final_disposition, dispositioned_at, closed_at } = held
    return accepted(c, { id, client_uuid, case_status, final_disposition, dispositioned_at, closed_at })
  })
}
