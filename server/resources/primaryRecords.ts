/*
 * Serves the register of screenings: a filtered list, summary figures, a daily trend, one record
 * in full, and voiding. A reading request first gets a scope test, `sees`, and rows must pass it
 * before they are filtered, counted or shown. What a row displays is put together at read time by
 * following screening to referral to case, so nothing joined is stored here. `screeningItem` gives
 * the flat form for lists and `screeningDetail` widens it with nested records.
 */
import { temperatureFlagFor } from '@/records/temperature'
import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { alertsOf } from '../domain/alerts'
import { caseOfReferral } from '../domain/cases'
import { readTime } from '../times'
import { isInPeriod, pageOf, searchOf, type Query } from '../domain/pages'
import { forReader, seesOf } from '../domain/scope'
import {
  referralOf,
  referralsOf,
  screeningCelsius,
  screeningsOf,
  voidScreening,
  type ServerScreening,
} from '../domain/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { dailySeries, percentOf, screeningFigures } from './figures'

/**
 * A screening or case can lack a user, so a null id gives undefined here and callers turn that
 * into null fields.
 */
const officerOf = (database: Database, id: number | null) =>
  id === null ? undefined : accountsOf(database).get(id)

/** A screening with its officer and what became of it. */
export function screeningItem(database: Database, screening: ServerScreening) {
  const officer = officerOf(database, screening.captured_by_user_id)
  const referral = referralOf(database, screening)
  // `referral` may be undefined at this point; the case is then undefined too, and the secondary
  // fields below all fall to null.
  const taken = caseOfReferral(database, referral)
  const degrees = screeningCelsius(screening)
  // The stored row is spread first so that the keys after it win: `symptoms_present` goes out as a
  // boolean although it is stored as a number. An empty phone becomes null through `||`, where the
  // other fields use `??` and keep an empty string. `can_void` holds only while the record is not
  // voided and no case hangs on its referral.
  return {
    ...screening,
    idempotency_key: screening.client_uuid,
    temperature_c: degrees,
    temperature_flag: temperatureFlagFor(degrees),
    symptoms_present: screening.symptoms_present === 1,
    referral_created: referral !== undefined,
    screener_name: officer?.full_name ?? null,
    screener_role: officer?.role_key ?? null,
    screener_username: officer?.username ?? null,
    screener_phone: officer?.phone || null,
    notification_id: referral?.id ?? null,
    notification_uuid: referral?.client_uuid ?? null,
    notification_status: referral?.status ?? null,
    notification_priority: referral?.priority ?? null,
    secondary_case_id: taken?.id ?? null,
    secondary_case_status: taken?.case_status ?? null,
    secondary_risk_level: taken?.risk_level ?? null,
    secondary_syndrome: taken?.syndrome_classification ?? null,
    secondary_disposition: taken?.final_disposition ?? null,
    can_void: screening.record_status !== 'VOIDED' && !taken,
  }
}

/**
 * Adds the referral, the case and the alert as nested objects to the flat item. Each is null when
 * its link in the chain is missing, so without a referral all three are null.
 */
function screeningDetail(database: Database, screening: ServerScreening) {
  const referral = referralOf(database, screening)
  const taken = caseOfReferral(database, referral)
  // A case can have several alerts; the last one that the table returns is shown. Without a case
  // the lookup is skipped.
  const alert = taken && alertsOf(database).where('case_id', taken.id).at(-1)
  return {
    ...screeningItem(database, screening),
    notification: referral
      ? {
          client_uuid: referral.client_uuid,
          status: referral.status,
          priority: referral.priority,
          opened_at: referral.opened_at,
          closed_at: referral.closed_at,
        }
      : null,
    secondary_case: taken
      ? {
          case_status: taken.case_status,
          risk_level: taken.risk_level,
          syndrome_classification: taken.syndrome_classification,
          final_disposition: taken.final_disposition,
          opened_at: taken.opened_at,
          opener_name: officerOf(database, taken.opened_by_user_id)?.full_name ?? null,
        }
      : null,
    alert: alert
      ? { alert_code: alert.alert_code, status: alert.status, routed_to_level: alert.routed_to_level }
      : null,
  }
}

/** Whether a screening passes every filter that the query sets. */
function passes(database: Database, query: Query) {
  // Query values are text. One that is absent or empty switches its filter off, so an empty query
  // lets every screening through these tests.
  const { record_status, gender, symptoms_present, referral_created, sync_status, temp_min } = query
  const isFound = searchOf(query)
  const changedSince = readTime(query.updated_after)

  // The `gender` taken out here is the screening's own and hides the query's `gender` of the outer
  // function. The officer's name is looked up for each row, as the screening stores only the user
  // id.
  const isSought = (screening: ServerScreening) => {
    const officer = officerOf(database, screening.captured_by_user_id)
    const { traveler_full_name, device_id, poe_code, gender, client_uuid } = screening
    return isFound(client_uuid, [traveler_full_name, officer?.full_name, device_id, poe_code, gender])
  }

  // The tests stop at the first failure, so the text search with its account lookup runs last,
  // only for rows that passed the rest. For `referral_created`, "1" asks for rows with a referral
  // and any other non-empty value, such as "0", for rows without one. A screening without a
  // temperature counts as minus infinity: with `temp_min` "38", 38.0 passes, while 37.9 and a
  // missing reading do not.
  return (screening: ServerScreening): boolean =>
    isInPeriod(screening.captured_at, query) &&
    (!record_status || screening.record_status === record_status) &&
    (!gender || screening.gender === gender) &&
    (!symptoms_present || String(screening.symptoms_present) === symptoms_present) &&
    (!referral_created || (referral_created === '1') === Boolean(referralOf(database, screening))) &&
    // Whatever is here has arrived.
    (!sync_status || sync_status === 'SYNCED') &&
    (!temp_min || (screeningCelsius(screening) ?? -Infinity) >= Number(temp_min)) &&
    (!changedSince || screening.updated_at >= changedSince) &&
    isSought(screening)
}

/** The register of screenings. */
export const primaryRecords: Resource = (api, { database }) => {
  api.get(
    '/primary-records',
    forReader(database, (c, sees) => {
      // The filter is built once per request, so the query is parsed once and not again for each
      // row.
      const isWanted = passes(database, c.req.query())
      const found = screeningsOf(database)
        .latestBy('captured_at')
        .filter((screening) => sees(screening) && isWanted(screening))
      return accepted(
        c,
        pageOf(c, found, (screening) => screeningItem(database, screening)),
      )
    }),
  )

  // This route and the trend must be registered ahead of `/primary-records/:id`. Hono tries
  // handlers in the order of registration, and "stats" would otherwise be taken for an id.
  api.get(
    '/primary-records/stats',
    forReader(database, (c, sees) => {
      // `all` keeps voided screenings and feeds only the sync count; every other figure drawn from
      // screenings starts from `valid`, which leaves them out.
      const all = [...screeningsOf(database).all()].filter(sees)
      const valid = all.filter(({ record_status }) => record_status !== 'VOIDED')
      const period = c.req.query()
      const windowed = valid.filter(({ captured_at }) => isInPeriod(captured_at, period))
      const symptomatic = windowed.filter(({ symptoms_present }) => symptoms_present)
      // A symptomatic screening without a referral yields an empty list, which `flatMap` drops, so
      // `referrals` can be shorter than `symptomatic`.
      const referrals = symptomatic.flatMap((screening) => referralOf(database, screening) ?? [])
      // Today and yesterday come from `valid` and not from `windowed`, so the period in the query
      // does not change them.
      const { today, yesterday } = screeningFigures(valid)
      // With 40 screenings in the period, 10 of them symptomatic, the first rate is `percentOf(10,
      // 40)`. If 8 of those have a referral and 6 referrals led to a case, the pickup rate is
      // `percentOf(6, 8)`. Open referrals are counted straight from their own table, whatever the
      // period. Genders other than the two listed appear in neither count, so the two need not add
      // up to the total.
      return accepted(c, {
        windowed: {
          symptomatic_rate: percentOf(symptomatic.length, windowed.length),
          referral_pickup_rate: percentOf(
            referrals.filter((referral) => caseOfReferral(database, referral)).length,
            referrals.length,
          ),
        },
        today: {
          total: today.length,
          vs_yesterday: today.length - yesterday.length,
          open_referrals: [...referralsOf(database).all()].filter(
            (referral) => referral.status === 'OPEN' && sees(referral),
          ).length,
        },
        by_gender: {
          MALE: windowed.filter(({ gender }) => gender === 'MALE').length,
          FEMALE: windowed.filter(({ gender }) => gender === 'FEMALE').length,
        },
        sync_health: { synced: all.length, unsynced: 0, failed: 0 },
      })
    }),
  )

  api.get(
    '/primary-records/trend',
    forReader(database, (c, sees) =>
      accepted(c, {
        series: dailySeries([...screeningsOf(database).all()].filter(sees), c.req.query('days')),
      }),
    ),
  )

  api.get(
    '/primary-records/:id',
    forReader(database, (c, sees) => {
      // An unknown id and a screening outside the reader's scope get the same answer, so a reader
      // cannot tell that the record exists.
      const screening = screeningsOf(database).get(Number(c.req.param('id')))
      return screening && sees(screening)
        ? accepted(c, screeningDetail(database, screening))
        : refused(c, 404, 'There is no such screening.')
    }),
  )

  api.patch('/primary-records/:id/void', async (c) => {
    // The user id arrives in the body here, so the scope is worked out in the handler instead of
    // by `forReader`. Visibility is checked before the reason, so a caller who may not see the
    // record learns nothing beyond the 404.
    const body = await bodyOf(c)
    const sees = seesOf(database, body.user_id)
    if (!sees) return refused(c, 401, 'No active account has this user id.')
    // A missing reason and one made of blanks both end as an empty string and are turned down
    // below.
    const reason = String(body.void_reason ?? '').trim()
    const screening = screeningsOf(database).get(Number(c.req.param('id')))
    if (!screening || !sees(screening)) return refused(c, 404, 'There is no such screening.')
    if (!reason) return invalid(c, { void_reason: ['A void needs a reason.'] })
    // The void is carried out first, as an argument, and the detail is then built from the
    // screening it returns.
    return accepted(
      c,
      screeningDetail(database, voidScreening(database, screening, reason)),
      'Record voided.',
    )
  })
}
