/*
 * Serves the register of cases as a filtered list and as single cases in full. `caseItem` flattens
 * a case with its officer, referral, screening and latest alert, and `caseDetail` builds on it by
 * putting the lists back and adding the whole referral and screening. The list route narrows by
 * scope and by `passes` before any item is built.
 */
import { accountsOf } from '../accounts'
import { accepted, refused } from '../answers'
import { alertsOf } from '../domain/alerts'
import { casesOf, LIST_NAMES, type ServerCase } from '../domain/cases'
import { isInPeriod, pageOf, searchOf, type Query } from '../domain/pages'
import { forReader } from '../domain/scope'
import { referralsOf, screeningsOf } from '../domain/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { readTime } from '../times'
import { screeningItem } from './primaryRecords'
import { referralRecord } from './referralQueue'

/** A case with its officer and what it hangs on, without its lists. */
export function caseItem(database: Database, held: ServerCase) {
  // Takes the lists out so that `fields` holds only the case's own values. Names with an
  // underscore are merely dropped, while `actions` and `diseases` are still needed for the count
  // and the top disease. A further list on the case has to be taken out here too, or it will
  // appear in list rows.
  const {
    referral_id,
    screening_id,
    symptoms: _symptoms,
    exposures: _exposures,
    actions,
    travel_countries: _countries,
    suspected_diseases: diseases,
    ...fields
  } = held
  const opener = accountsOf(database).get(held.opened_by_user_id ?? 0)
  // A case must have both its referral and its screening in the store; the reads below throw if
  // either is gone.
  const referral = referralsOf(database).get(referral_id)!
  const screening = screeningsOf(database).get(screening_id)!
  const alert = alertsOf(database).where('case_id', held.id).at(-1)
  // Sorts a copy, since sorting `held` itself would reorder the stored list. The lowest rank wins,
  // and a missing rank counts as 1: of the ranks 2, none and 3, the disease without a rank comes
  // out on top. Equal ranks keep their stored order, and an empty list leaves `top` undefined.
  const [top] = [...diseases].sort((a, b) => Number(a.rank_order ?? 1) - Number(b.rank_order ?? 1))
  // References leave in the form devices use: `primary_screening_id` is the screening's uuid,
  // whereas `notification_id` stays the referral's numeric id.
  return {
    ...fields,
    notification_id: referral_id,
    primary_screening_id: screening.client_uuid,
    created_by_user_id: held.opened_by_user_id,
    sync_status: 'SYNCED',
    opener_name: opener?.full_name ?? null,
    opener_role: opener?.role_key ?? null,
    opener_username: opener?.username ?? null,
    opener_phone: opener?.phone || null,
    opener_email: opener?.email ?? null,
    notification_status: referral.status,
    notification_priority: referral.priority,
    notification_reason_code: referral.reason_code,
    notification_reason_text: referral.reason_text,
    notification_opened_at: referral.opened_at,
    notification_closed_at: referral.closed_at,
    notification_assigned_role: referral.assigned_role_key,
    primary_temp_value: screening.temperature_value,
    primary_symptoms_present: screening.symptoms_present,
    primary_referral_created: 1,
    primary_captured_timezone: screening.captured_timezone,
    primary_poe_code: screening.poe_code,
    primary_sync_status: 'SYNCED',
    actions_done_count: actions.filter(({ is_done }) => is_done).length,
    top_disease: top ? { disease_code: top.disease_code, confidence: top.confidence } : null,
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

/** A case with its lists, its referral and its screening. */
export function caseDetail(database: Database, held: ServerCase) {
  // Each row of each list is copied and marked with the uuid of its case, so the stored rows stay
  // untouched.
  const lists = LIST_NAMES.map((name) => [
    name,
    held[name].map((row) => ({ ...row, secondary_screening_id: held.client_uuid, sync_status: 'SYNCED' })),
  ])
  // The lists are spread after `caseItem`, which had left them out. `LIST_NAMES` decides which
  // ones return.
  return {
    ...caseItem(database, held),
    ...(Object.fromEntries(lists) as Pick<ServerCase, (typeof LIST_NAMES)[number]>),
    samples: [],
    notification: referralRecord(database, referralsOf(database).get(held.referral_id)!),
    primary_screening: screeningItem(database, screeningsOf(database).get(held.screening_id)!),
  }
}

/** Whether a case passes every filter that the query sets. */
function passes(database: Database, query: Query) {
  // As strings, absent or empty values set no filter.
  const { case_status, risk_level, syndrome, final_disposition, sync_status } = query
  const isFound = searchOf(query)
  const changedSince = readTime(query.updated_after)

  // Finds a case by its uuid or by one of the texts in the list, including the name of the officer
  // who opened it.
  const isSought = (held: ServerCase) =>
    isFound(held.client_uuid, [
      held.traveler_full_name,
      accountsOf(database).get(held.opened_by_user_id ?? 0)?.full_name,
      held.syndrome_classification,
      held.final_disposition,
      held.risk_level,
      held.poe_code,
      held.case_status,
      held.traveler_nationality_country_code,
    ])

  // All tests must hold, and the search comes last because it looks up an account for every row
  // that reaches it. What is stored here counts as synced, so any `sync_status` other than
  // "SYNCED" empties the list. The lower limit on `updated_at` is inclusive.
  return (held: ServerCase): boolean =>
    isInPeriod(held.opened_at, query) &&
    (!case_status || held.case_status === case_status) &&
    (!risk_level || held.risk_level === risk_level) &&
    (!syndrome || held.syndrome_classification === syndrome) &&
    (!final_disposition || held.final_disposition === final_disposition) &&
    (!sync_status || sync_status === 'SYNCED') &&
    (!changedSince || held.updated_at >= changedSince) &&
    isSought(held)
}

/** The register of cases. */
export const screeningRecords: Resource = (api, { database }) => {
  api.get(
    '/screening-records',
    forReader(database, (c, sees) => {
      const isWanted = passes(database, c.req.query())
      // The table puts the cases in order by opening time and filtering keeps that order, so pages
      // are cut from a sorted list.
      const found = casesOf(database)
        .latestBy('opened_at')
        .filter((held) => sees(held) && isWanted(held))
      return accepted(
        c,
        pageOf(c, found, (held) => caseItem(database, held)),
      )
    }),
  )

  api.get(
    '/screening-records/:id',
    forReader(database, (c, sees) => {
      // A case out of scope is answered like one that does not exist.
      const held = casesOf(database).get(Number(c.req.param('id')))
      return held && sees(held)
        ? accepted(c, caseDetail(database, held))
        : refused(c, 404, 'There is no such case.')
    }),
  )
}
