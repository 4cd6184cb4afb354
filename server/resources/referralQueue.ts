/*
 * Lists referrals as a work queue, cancels open ones and looks one up by its uuid. `queueItem`
 * joins a referral to its screening and officer, and `referralRecord` reshapes that result into
 * the form devices keep. Both are computed on each request from the stored rows.
 */
import { accountsOf } from '../accounts'
import { accepted, bodyOf, refused } from '../answers'
import { findReferral } from '../domain/cases'
import { pageOf } from '../domain/pages'
import { forReader, seesOf } from '../domain/scope'
import { referralChange, referralsOf, screeningsOf, type ServerReferral } from '../domain/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { readTime } from '../times'
import { screeningItem } from './primaryRecords'

/** A referral with the traveller it is about. */
function queueItem(database: Database, referral: ServerReferral) {
  // Every referral must point to a stored screening. The code relies on this, and a dangling id
  // would throw at the first field read below.
  const screening = screeningsOf(database).get(referral.screening_id)!
  // Zero stands in for a missing officer and relies on no account having that id.
  const officer = accountsOf(database).get(screening.captured_by_user_id ?? 0)
  const { id, client_uuid, status, opened_at, closed_at, created_at, updated_at } = referral
  // `screening_id` is taken out of the spread because the item gives it under the name
  // `primary_screening_id`.
  const { screening_id: _screening, ...fields } = referral
  return {
    ...fields,
    notification_id: id,
    notification_uuid: client_uuid,
    notification_status: status,
    notification_created_at: created_at,
    notification_updated_at: updated_at,
    notification_opened_at: opened_at,
    notification_closed_at: closed_at,
    primary_uuid: screening.client_uuid,
    primary_screening_id: screening.id,
    gender: screening.gender,
    traveler_direction: screening.traveler_direction,
    temperature_value: screening.temperature_value,
    temperature_unit: screening.temperature_unit,
    traveler_full_name: screening.traveler_full_name,
    captured_at: screening.captured_at,
    screener_name: officer?.full_name ?? null,
    is_voided_primary: screening.record_status === 'VOIDED',
  }
}

/** A referral in the form in which devices store one. */
export function referralRecord(database: Database, referral: ServerReferral) {
  const item = queueItem(database, referral)
  // The order matters: `primary_screening_id` holds the server's numeric id in the queue item and
  // is replaced here by the screening's uuid.
  return {
    ...item,
    notification_type: 'SECONDARY_REFERRAL',
    primary_screening_id: item.primary_uuid,
    device_id: 'SERVER',
    platform: 'WEB',
    sync_status: 'SYNCED',
  }
}

export const referralQueue: Resource = (api, { database }) => {
  api.get(
    '/referral-queue',
    forReader(database, (c, sees) => {
      const status = c.req.query('status') ?? 'ALL'
      const changedSince = readTime(c.req.query('updated_after'))
      // Without `updated_after` the queue runs from the newest referral. With it, rows are ordered
      // by their last change, and one changed exactly at the given time is included, so a caller
      // may receive the same row twice.
      const found = referralsOf(database)
        .latestBy(changedSince ? 'updated_at' : 'created_at')
        .filter(
          (referral) =>
            sees(referral) &&
            (status === 'ALL' || referral.status === status) &&
            (!changedSince || referral.updated_at >= changedSince),
        )
      // Changes come oldest first: who reads one page goes on from its last change.
      if (changedSince) found.reverse()
      // Sends the server's own clock along with the page, so a caller can compare times without
      // relying on the device's clock.
      return accepted(c, {
        ...pageOf(c, found, (referral) => queueItem(database, referral)),
        server_time: new Date().toISOString(),
      })
    }),
  )

  api.patch('/referral-queue/:id/cancel', async (c) => {
    const sees = seesOf(database, (await bodyOf(c)).user_id)
    if (!sees) return refused(c, 401, 'No active account has this user id.')
    const referral = referralsOf(database).get(Number(c.req.param('id')))
    if (!referral || !sees(referral)) return refused(c, 404, 'There is no such referral.')
    // Only an open referral can be cancelled. One that is closed or in progress gets a 409 and
    // stays as it is, so cancelling twice fails the second time.
    if (referral.status !== 'OPEN')
      return refused(
        c,
        409,
        referral.status === 'CLOSED' ? 'This referral is closed already.' : 'This referral is in progress.',
      )
    // `referralChange` returns the arguments for a write and stores nothing itself;
    // `database.write` does that. The referral is then read again by id so that the answer shows
    // the stored state.
    database.write(...referralChange(database, referral, 'CLOSED'))
    return accepted(c, queueItem(database, referralsOf(database).get(referral.id)!), 'Referral cancelled.')
  })

  api.get(
    '/notifications/by-uuid/:uuid',
    forReader(database, (c, sees) => {
      // The referral is tested against the reader's scope before its screening is attached.
      const referral = findReferral(database, c.req.param('uuid'))
      if (!referral || !sees(referral)) return refused(c, 404, 'There is no such referral.')
      return accepted(c, {
        notification: referralRecord(database, referral),
        primary_screening: screeningItem(database, screeningsOf(database).get(referral.screening_id)!),
      })
    }),
  )
}
