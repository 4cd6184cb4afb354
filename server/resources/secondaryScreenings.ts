/*
 * Opens cases, takes in later changes to them and reads them back by referral or by id. Opening
 * and syncing leave the storing to `openCase` and `updateCase`, and the handlers translate the
 * outcome into an answer. A device first posts a case to learn its server id and then syncs under
 * that id.
 */
import { accepted, bodyOf, invalid, refused } from '../answers'
import {
  caseOfReferral,
  casesOf,
  findReferral,
  isCaseStatus,
  LIST_NAMES,
  openCase,
  updateCase,
} from '../domain/cases'
import { text } from '../domain/fields'
import { forReader } from '../domain/scope'
import type { Resource } from '../resource'
import { caseEvidence } from './caseEvidence'
import { caseDetail } from './screeningRecords'

export const secondaryScreenings: Resource = (api, { database }) => {
  api.post('/secondary-screenings', async (c) => {
    const body = await bodyOf(c)
    if (!text(body.client_uuid)) return invalid(c, { client_uuid: ['The client_uuid is missing.'] })
    // Nothing comes back when the body names no known referral, as a case cannot stand without
    // one.
    const opened = openCase(database, body)
    if (!opened) return invalid(c, { notification_id: ['No referral of this case is known.'] })
    const { id, client_uuid, case_status, record_version } = opened
    // `openCase` can return a case other than the one sent, when the referral has one already.
    // Comparing the uuids tells the two apart: a match is accepted, a different uuid is a
    // conflict.
    if (client_uuid !== text(body.client_uuid)) return refused(c, 409, 'This referral has a case already.')
    return accepted(c, { id, client_uuid, case_status, record_version }, 'Case stored.')
  })

  api.post('/secondary-screenings/:id/sync', async (c) => {
    const body = await bodyOf(c)
    const held = casesOf(database).get(Number(c.req.param('id')))
    if (!held) return refused(c, 404, 'There is no such case.')
    // A sync may leave the status out; only a status that is given and unknown is turned down.
    // This must precede the update, which would otherwise work with the bad value.
    if (text(body.case_status) && !isCaseStatus(body.case_status))
      return invalid(c, { case_status: ['This is no case status.'] })

    // The outcome has one of three shapes: a refused change under `conflict`, the server's newer
    // copy under `stale`, or the updated case under `stored`. A stale write is still accepted, and
    // the caller must read `stale_write` to learn that its copy was not taken.
    const outcome = updateCase(database, held, body)
    if ('conflict' in outcome) return refused(c, 409, outcome.conflict)
    const isStale = 'stale' in outcome
    const stored = isStale ? outcome.stale : outcome.stored
    const { id, case_status, record_version } = stored
    // Counts the rows held per list, so a list with three stored rows is reported as 3. For a
    // stale write these are the counts of the server's copy.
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
      // An unknown uuid passes through both lookups as a missing value and ends in the same 404 as
      // a referral without a case.
      const found = caseOfReferral(database, findReferral(database, c.req.param('uuid')))
      return found && sees(found)
        ? accepted(c, caseDetail(database, found))
        : refused(c, 404, 'This referral has no case.')
    }),
  )

  // Kept apart from its route because the handler for `/secondary-screenings/:id` calls it only
  // when the request names a user.
  const readCase = forReader(database, (c, sees) => {
    const held = casesOf(database).get(Number(c.req.param('id')))
    return held && sees(held)
      ? accepted(c, caseDetail(database, held))
      : refused(c, 404, 'There is no such case.')
  })

  /** What the server holds of a case, for the form's self-test. */
  api.get(
    '/secondary-screenings/:id/verify',
    forReader(database, (c, sees) => {
      const held = casesOf(database).get(Number(c.req.param('id')))
      return held && sees(held)
        ? accepted(c, caseEvidence(database, held))
        : refused(c, 404, 'There is no such case.')
    }),
  )

  api.get('/secondary-screenings/:id', (c) => {
    if (c.req.query('user_id')) return readCase(c)
    // After a refused status change the case form asks without naming its user: it learns the state only.
    const held = casesOf(database).get(Number(c.req.param('id')))
    if (!held) return refused(c, 404, 'There is no such case.')
    const { id, client_uuid, case_status, final_disposition, dispositioned_at, closed_at } = held
    return accepted(c, { id, client_uuid, case_status, final_disposition, dispositioned_at, closed_at })
  })
}
