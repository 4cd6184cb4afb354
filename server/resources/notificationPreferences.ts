/*
 * Stores how an account wants to be notified, in a row that has the same number as the account.
 */
import { accountsOf } from '../accounts'
import { accepted, bodyOf, refused } from '../answers'
import { flag, readFields, text, type FieldsOf } from '../domain/fields'
import type { Resource } from '../resource'
import type { Row } from '../store/table'

const FIELDS = { in_app: flag, sms: flag, email: flag, sms_number: text, email_address: text }

/** Stands under its account's number. */
interface Preferences extends Row, Partial<FieldsOf<typeof FIELDS>> {}

export const notificationPreferences: Resource = (api, { database }) => {
  api.patch('/users/:id/notification-prefs', async (c) => {
    const account = accountsOf(database).get(Number(c.req.param('id')))
    if (!account) return refused(c, 404, 'There is no such account.')
    // The account named in the query must be the one in the path, and it must be active.
    if (!account.is_active || Number(c.req.query('user_id')) !== account.id)
      return refused(c, 403, 'Everybody changes their own preferences only.')
    const preferences = database.table<Preferences>('notification_preferences')
    // Later parts win: the fields sent go over the stored ones, and the id comes last so that a
    // first save, with nothing stored yet, also gets the account's number.
    const stored = { ...preferences.get(account.id), ...readFields(FIELDS, await bodyOf(c)), id: account.id }
    database.write(preferences.change(stored))
    return accepted(c, stored, 'Preferences stored.')
  })
}
