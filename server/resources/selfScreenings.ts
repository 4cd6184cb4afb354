/*
 * Lets officers work with what travellers declared about themselves: check a pass, list
 * declarations, turn one into a primary screening, use or revoke its pass, and settle its alert.
 * The decisions go through `decisionOn`, which pairs an active officer with a declaration in
 * scope. Changes are then stored through `save`, and routing also stores a screening whose id is
 * linked back to the declaration.
 */
import type { Context } from 'hono'
import { declaredCelsius, isDeclaredFever } from '@/records/temperature'
import { accountsOf, type Account } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { text } from '../domain/fields'
import { pageOf } from '../domain/pages'
import { codesOf, forReader, scopeOf } from '../domain/scope'
import { screeningsOf, storeScreening } from '../domain/screenings'
import {
  findSelfScreening,
  passOf,
  recordOf,
  selfScreeningsOf,
  summaryOf,
  tokenOf,
  type ServerSelfScreening,
} from '../domain/selfScreenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { dayBefore, now } from '../times'

const NOT_FOUND = 'There is no such self-screening in your scope.'

function figuresOf(rows: readonly ServerSelfScreening[]) {
  // Counts on truthiness, so a matcher may return a flag, a number or a missing value instead of a
  // strict boolean.
  const count = (matches: (row: ServerSelfScreening) => unknown) => rows.filter(matches).length
  const flagged = count(({ declared }) => declared.is_flagged)
  // A negative argument reaches into the future. Both ends count, so on the 10th the arrivals from
  // the 9th to the 17th are arriving soon. A declaration without an arrival date is left out.
  const [from, to] = [dayBefore(1), dayBefore(-7)]
  // The rate is a whole percentage: 3 flagged of 8 is 37.5 and becomes 38. With no rows it is 0,
  // which avoids dividing by zero.
  return {
    total: rows.length,
    flagged,
    flag_rate: rows.length ? Math.round((flagged * 100) / rows.length) : 0,
    high: count(({ declared }) => declared.risk_band === 'HIGH'),
    arriving_soon: count(({ declared: { arrival } }) => arrival && arrival >= from && arrival <= to),
    used: count(({ pass_status }) => pass_status === 'USED'),
    revoked: count(({ pass_status }) => pass_status === 'REVOKED'),
  }
}

/**
 * The two `_only` switches react to the exact text "true"; any other value leaves them off.
 */
function filterOf({ risk, pass_status, flagged_only, suspected_only, q = '' }: Record<string, string>) {
  const sought = q.trim().toLowerCase()
  return (row: ServerSelfScreening): boolean => {
    const { public_ref, name, poe_code, poe_name, suspected_name, ...summary } = summaryOf(row)
    // An empty search text is contained in every string, so without `q` the last test passes for
    // every row. Missing values are searched as empty text.
    return (
      (!risk || summary.risk_band === risk) &&
      (!pass_status || summary.pass_status === pass_status) &&
      (flagged_only !== 'true' || summary.is_flagged === 1) &&
      (suspected_only !== 'true' || Boolean(suspected_name)) &&
      [public_ref, name, poe_code, poe_name, suspected_name].some((held) =>
        (held ?? '').toLowerCase().includes(sought),
      )
    )
  }
}

/**
 * One sign is enough: feeling unwell, a flag, a declared symptom or a declared fever. The result
 * decides whether the traveller is referred.
 */
const isUnwell = ({ declared }: ServerSelfScreening): boolean =>
  Boolean(declared.feels_unwell || declared.is_flagged || declared.symptoms?.length) ||
  isDeclaredFever(declared.temperature)

/** The officer and the self-screening that a decision is about, as far as the one may see the other. */
function decisionOn(database: Database, c: Context) {
  // Number turns a missing `user_id` into NaN, which matches no officer.
  const officer = accountsOf(database).get(Number(c.req.query('user_id')))
  const row = findSelfScreening(database, c.req.param('ref') ?? '')
  // Null covers an unknown or inactive officer, an unknown reference and a row out of scope.
  // Callers give one answer for all of them.
  return officer?.is_active && row && scopeOf(officer)(row) ? { officer, row } : null
}

/**
 * A function and not a constant, so that `used_at` is taken at the moment of each use.
 */
const usedBy = (officer: Account) => ({
  pass_status: 'USED' as const,
  used_at: now(),
  used_by_user_id: officer.id,
  used_by_name: officer.full_name,
})

/**
 * The body that `storeScreening` expects, filled from the declaration. Its `client_uuid` is the
 * one kept on the row, so the screening has the same uuid however often the body is built. The
 * default for `degrees` lets value and unit rest on one conversion: without a temperature both are
 * null. A missing sex becomes "UNKNOWN".
 */
const screeningBody = (
  row: ServerSelfScreening,
  officer: Account,
  isReferred: boolean,
  degrees = declaredCelsius(row.declared.temperature),
) => ({
  ...codesOf(row),
  client_uuid: row.screening_uuid,
  captured_by_user_id: officer.id,
  captured_at: now(),
  traveler_direction: 'ENTRY',
  traveler_full_name: row.declared.full_name,
  traveler_age_years: row.declared.age_years,
  gender: row.declared.sex?.toUpperCase() ?? 'UNKNOWN',
  temperature_value: degrees,
  temperature_unit: degrees === null ? null : 'C',
  symptoms_present: isReferred ? 1 : 0,
})

/** Travellers' declarations and their health passes, as officers work with them. */
export const selfScreenings: Resource = (api, { database }) => {
  const table = selfScreeningsOf(database)
  // Merges the change over the row and writes the result. The merge is shallow, so a change to
  // `alert` must bring the whole alert along, or its other fields are lost.
  const save = (row: ServerSelfScreening, change: Partial<ServerSelfScreening>) =>
    database.write(table.change({ ...row, ...change }))

  api.get('/public/self-screen/verify/:token', (c) => {
    const token = c.req.param('token')
    // The reference is what stands before the last dot, so "AB.12.xyz" looks up "AB.12". The whole
    // token is then compared with the one computed for that row, since finding the row alone
    // proves nothing about the rest.
    const row = findSelfScreening(database, token.slice(0, token.lastIndexOf('.')))
    return row && tokenOf(row) === token
      ? accepted(c, passOf(row))
      : refused(c, 404, 'This is not a valid health pass.')
  })

  api.get(
    '/self-screenings',
    forReader(database, (c, sees) => {
      // The figures are taken from all visible rows and the page from the filtered ones, so they
      // stay the same while an officer narrows the list.
      const visible = table.latestBy('created_at').filter(sees)
      const { items, page, pages } = pageOf(c, visible.filter(filterOf(c.req.query())), summaryOf)
      return accepted(c, { rows: items, kpis: figuresOf(visible), page, pages })
    }),
  )

  api.get(
    '/self-screenings/:ref',
    forReader(database, (c, sees) => {
      const row = findSelfScreening(database, c.req.param('ref') ?? '')
      return row && sees(row) ? accepted(c, recordOf(row)) : refused(c, 404, NOT_FOUND)
    }),
  )

  api.post('/self-screenings/:ref/route', (c) => {
    const decision = decisionOn(database, c)
    if (!decision) return refused(c, 404, NOT_FOUND)
    const { officer, row } = decision
    const isReferred = isUnwell(row)
    // A link to an existing screening marks the declaration as recorded. If the same officer asks
    // again, nothing new is stored and the request succeeds; another officer gets a 409.
    const recorded = screeningsOf(database).get(row.linked_primary_screening_id ?? 0)
    if (recorded && recorded.captured_by_user_id !== officer.id)
      return refused(c, 409, `This traveller has been recorded already (Primary #${recorded.id}).`)
    // A traveller who seems well needs a pass that is still issued. An unwell one is recorded
    // whatever the state of the pass, so that the referral is not held up by it.
    if (!recorded && !isReferred && row.pass_status !== 'ISSUED')
      return refused(c, 409, `This pass is ${row.pass_status.toLowerCase()}. Screen the traveller anew.`)
    if (!recorded) {
      // The screening has to be stored first, because the link saved on the declaration needs its
      // id.
      const { screening } = storeScreening(database, screeningBody(row, officer, isReferred))
      // A pass that was no longer good does not become so by this.
      save(row, {
        linked_primary_screening_id: screening.id,
        ...(row.pass_status === 'ISSUED' && usedBy(officer)),
      })
    }
    return accepted(
      c,
      null,
      isReferred
        ? 'Primary screening recorded, traveller referred to secondary screening.'
        : 'Primary screening recorded.',
    )
  })

  api.post('/self-screenings/:ref/pass', async (c) => {
    const decision = decisionOn(database, c)
    if (!decision) return refused(c, 404, NOT_FOUND)
    const { officer, row } = decision
    const { action } = await bodyOf(c)
    if (action === 'revoke') {
      // Expiry is the only state that blocks a revocation; a used pass can still be revoked, and
      // its record of use remains.
      if (row.pass_status === 'EXPIRED') return refused(c, 409, 'This pass has expired.')
      save(row, { pass_status: 'REVOKED' })
      return accepted(c, null, 'Pass revoked.')
    }
    if (action !== 'use') return invalid(c, { action: ['The action is neither "use" nor "revoke".'] })
    // The same officer may send a use twice, for instance after a lost answer. It succeeds again
    // without a write, so `used_at` keeps the first time.
    const isRepeat = row.pass_status === 'USED' && row.used_by_user_id === officer.id
    if (row.pass_status !== 'ISSUED' && !isRepeat)
      return refused(
        c,
        409,
        row.pass_status === 'USED'
          ? `This pass was used already${row.used_by_name ? ` by ${row.used_by_name}` : ''}.`
          : `This pass is ${row.pass_status.toLowerCase()}.`,
      )
    if (!isRepeat) save(row, usedBy(officer))
    return accepted(c, null, 'Pass used.')
  })

  api.post('/self-screenings/:ref/alert', async (c) => {
    const decision = decisionOn(database, c)
    if (!decision) return refused(c, 404, NOT_FOUND)
    const { row } = decision
    if (!row.alert) return refused(c, 404, 'This self-screening has no alert.')
    const { action, note } = await bodyOf(c)
    if (action === 'acknowledge') {
      // Only an open alert changes. Acknowledging one that is acknowledged or closed succeeds but
      // leaves its state and times alone.
      if (row.alert.status === 'OPEN')
        save(row, { alert: { ...row.alert, status: 'ACKNOWLEDGED', acknowledged_at: now() } })
      return accepted(c, null, 'Alert acknowledged.')
    }
    if (action !== 'close')
      return invalid(c, { action: ['The action is neither "acknowledge" nor "close".'] })
    const reason = text(note)?.trim()
    if (!reason) return invalid(c, { note: ['A note is required to close the alert.'] })
    // An alert may be closed without being acknowledged first. Closing it again is accepted, yet
    // the first note and time stay.
    if (row.alert.status !== 'CLOSED')
      save(row, { alert: { ...row.alert, status: 'CLOSED', closed_at: now(), close_note: reason } })
    return accepted(c, null, 'Alert closed.')
  })
}
