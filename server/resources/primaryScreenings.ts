/*
 * Takes in screenings that devices send and answers which screening belongs to a given referral. A
 * body is checked for faults before anything is stored, and storing may also yield a referral,
 * which goes back with the screening's id and version.
 */
import { accepted, bodyOf, invalid } from '../answers'
import { findReferral } from '../domain/cases'
import { forReader } from '../domain/scope'
import { screeningFaults, screeningsOf, storeScreening } from '../domain/screenings'
import type { Resource } from '../resource'
import { screeningItem } from './primaryRecords'

/** Takes what devices captured. */
export const primaryScreenings: Resource = (api, { database }) => {
  api.post('/primary-screenings', async (c) => {
    const body = await bodyOf(c)
    const faults = screeningFaults(body)
    if (Object.keys(faults).length) return invalid(c, faults)
    // `referral` may be missing, and the device then gets a null `notification`.
    const { screening, referral } = storeScreening(database, body)
    return accepted(
      c,
      {
        id: screening.id,
        client_uuid: screening.client_uuid,
        record_version: screening.record_version,
        notification: referral
          ? {
              id: referral.id,
              client_uuid: referral.client_uuid,
              status: referral.status,
              priority: referral.priority,
            }
          : null,
      },
      'Screening stored.',
    )
  })

  api.get(
    '/primary-screenings',
    forReader(database, (c, sees) => {
      // An unknown referral, a missing screening and one out of scope all give an empty list and
      // not an error.
      const referral = findReferral(database, c.req.query('notification_id'))
      const screening = referral && screeningsOf(database).get(referral.screening_id)
      return accepted(c, {
        items: screening && sees(screening) ? [screeningItem(database, screening)] : [],
      })
    }),
  )
}
