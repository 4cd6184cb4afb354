/*
 * Takes in aggregated reports and lists them to readers within their scope. A POST checks the
 * required fields, finds the submitting officer's area codes and hands the body to storeReceived;
 * a GET filters by scope and period, then pages the result. Both reach the rows through
 * aggregatedOf, which the activity feed and the template routes share.
 */
import type { ScopeCodes } from '@/db/recordTypes'
import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid } from '../answers'
import {
  list,
  number,
  storeReceived,
  text,
  version,
  type FieldsOf,
  type ReceivedRecord,
} from '../domain/fields'
import { pageOf } from '../domain/pages'
import { codesOf, forReader, NO_CODES } from '../domain/scope'
import type { Resource } from '../resource'
import type { Database } from '../store/database'

/**
 * This table shapes the Submission type and also tells storeReceived how to read a body, so a
 * field is added in this one place.
 */
const SUBMISSION_FIELDS = {
  reference_data_version: text,
  submitted_by_user_id: number,
  period_start: text,
  period_end: text,
  total_screened: number,
  total_male: number,
  total_female: number,
  total_other: number,
  total_unknown_gender: number,
  total_symptomatic: number,
  total_asymptomatic: number,
  total_referrals: number,
  total_alerts: number,
  notes: text,
  template_id: number,
  template_code: text,
  template_version: number,
  template_values: list,
  device_id: text,
  app_version: text,
  platform: text,
  record_version: version,
}

interface Submission extends ReceivedRecord, ScopeCodes, FieldsOf<typeof SUBMISSION_FIELDS> {}

export const aggregatedOf = (database: Database) => database.table<Submission>('aggregated_submissions')

export const aggregated: Resource = (api, { database }) => {
  // A report without a submitter is looked up under id 0; when no account is found the name is
  // null and the listing goes on.
  const submitterOf = (report: Submission) =>
    accountsOf(database).get(report.submitted_by_user_id ?? 0)?.full_name ?? null

  api.get(
    '/aggregated',
    forReader(database, (c, sees) => {
      // A report is listed when its period overlaps the asked range, both ends included. From
      // 2024-03-05 to 2024-03-10, a report on 2024-03-01 to 2024-03-07 qualifies. Comparing the
      // first ten characters as text works for dates written year first; the default '9999' leaves
      // the end open.
      const { date_from = '', date_to = '9999' } = c.req.query()
      const reports = aggregatedOf(database)
        .latestBy('period_start')
        .filter(
          (report) =>
            sees(report) &&
            report.period_end!.slice(0, 10) >= date_from &&
            report.period_start!.slice(0, 10) <= date_to,
        )
      return accepted(
        c,
        pageOf(c, reports, (report) => ({
          ...report,
          sync_status: 'SYNCED',
          synced_at: report.server_received_at,
          submitted_by_name: submitterOf(report),
        })),
      )
    }),
  )

  api.post('/aggregated', async (c) => {
    const body = await bodyOf(c)
    // The listing slices both period fields without a null check, so a row lacking one would make
    // it throw. The missing names are reported together in one answer.
    const missing = ['client_uuid', 'period_start', 'period_end'].filter((name) => !text(body[name]))
    if (missing.length)
      return invalid(c, Object.fromEntries(missing.map((name) => [name, [`The ${name} is missing.`]])))
    const officer = accountsOf(database).get(Number(body.submitted_by_user_id))
    // The area codes are taken from the officer's account rather than from the body; without a
    // matching account NO_CODES is passed.
    const { id, client_uuid, record_version } = storeReceived(
      database,
      aggregatedOf(database),
      SUBMISSION_FIELDS,
      body,
      officer ? codesOf(officer) : NO_CODES,
    )
    return accepted(c, { id, client_uuid, record_version }, 'Report stored.')
  })
}
