/*
 * Stores incoming alerts, lists them by urgency and answers for the parts of a single alert.
 * Listing and reading run inside forReader, whose `sees` decides which alerts a reader gets, while
 * a POST checks its body and leaves the rest to storeAlert. The routes for one alert are
 * registered through `read`, which does the lookup, the scope check and the 404 for them, so each
 * adds just its own answer.
 */
import { riskWeight } from '@/records/alertRules'
import { accountsOf } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { responseTables } from '../domain/alertResponse'
import { alertsOf, alertView, storeAlert, type ServerAlert } from '../domain/alerts'
import { adviceOn, caseFileOf } from '../domain/caseFile'
import { text } from '../domain/fields'
import { isInPeriod, pageOf } from '../domain/pages'
import { forReader } from '../domain/scope'
import type { Resource } from '../resource'

/**
 * Drops the time of day. With it, two alerts of one day would hardly ever tie, and status and risk
 * would not get to count.
 */
const dayOf = ({ created_at }: ServerAlert) => created_at.slice(0, 10)
/**
 * A number, so that it can be subtracted: open is 0 and sorts before closed, which is 1. An open
 * alert of low risk thus precedes a closed grave one of the same day, but not one of a later day.
 */
const isClosed = ({ status }: ServerAlert) => Number(status === 'CLOSED')

/** Day by day; within a day first what still needs somebody, the gravest before the others. */
const byUrgency = (a: ServerAlert, b: ServerAlert): number =>
  dayOf(b).localeCompare(dayOf(a)) || isClosed(a) - isClosed(b) || riskWeight(b) - riskWeight(a)

export const alerts: Resource = (api, { database }) => {
  api.post('/alerts', async (c) => {
    const body = await bodyOf(c)
    const missing = ['client_uuid', 'alert_code'].filter((name) => !text(body[name]))
    if (missing.length)
      return invalid(c, Object.fromEntries(missing.map((name) => [name, [`The ${name} is missing.`]])))
    // Comes back empty when the case that the alert refers to cannot be found; nothing is
    // acknowledged to the sender then.
    const alert = storeAlert(database, body)
    if (!alert) return invalid(c, { secondary_screening_id: ['The case of this alert is not known.'] })
    const { id, client_uuid, status, record_version } = alert
    return accepted(c, { id, client_uuid, status, record_version }, 'Alert stored.')
  })

  api.get(
    '/alerts',
    forReader(database, (c, sees) => {
      // The sort is stable, so alerts equal in day, state and risk keep the order latestBy gave
      // them.
      const found = alertsOf(database)
        .latestBy('created_at')
        .filter((alert) => sees(alert) && isInPeriod(alert.created_at, c.req.query()))
        .sort(byUrgency)
      return accepted(
        c,
        pageOf(c, found, (alert) => alertView(database, alert)),
      )
    }),
  )

  /** A part of one alert's story, for those who may see the alert. */
  const read = (path: string, answer: (alert: ServerAlert, readerId: number) => unknown) =>
    api.get(
      `/alerts/:id${path}`,
      forReader(database, (c, sees) => {
        const alert = alertsOf(database).get(Number(c.req.param('id')))
        // An alert outside the reader's scope gets the same 404 as an unknown id, so its existence
        // is not revealed.
        return alert && sees(alert)
          ? accepted(c, answer(alert, Number(c.req.query('user_id'))))
          : refused(c, 404, 'There is no such alert.')
      }),
    )

  read('', (alert) => alertView(database, alert))
  // The `!` relies on forReader letting through only requests whose user_id belongs to an account.
  read('/case-file', (alert, readerId) => caseFileOf(database, alert, accountsOf(database).get(readerId)!))
  read('/advisor', (alert) => adviceOn(database, alert))
  read('/comms-inbox', (alert) => ({
    notifications: responseTables(database).notices.where('alert_id', alert.id).reverse(),
  }))
}
