import type { Context } from 'hono'
import type { ScopeCodes } from '@/db/recordTypes'
import { accountsOf, type Account } from '../accounts'
import { refused } from '../answers'
import type { Database } from '../store/database'

/** The geographic unit that bounds what an account sees. */
function boundOf(account: Account): keyof ScopeCodes {
  switch (account.role_key) {
    case 'NATIONAL_ADMIN':
      return 'country_code'
    case 'PHEOC_OFFICER':
      return 'pheoc_code'
    case 'DISTRICT_SUPERVISOR':
      return 'district_code'
    default:
      return 'poe_code'
  }
}

export type Sees = (record: ScopeCodes) => boolean

export function scopeOf(account: Account): Sees {
  const bound = boundOf(account)
  const code = account[bound]
  return (record) => code !== null && record[bound] === code
}

/** What the user of this id may see; null when no active account has it. */
export function seesOf(database: Database, userId: unknown): Sees | null {
  const account = accountsOf(database).get(Number(userId))
  return account?.is_active ? scopeOf(account) : null
}

/** A read on behalf of the user whom its query names, bounded by what that user may see. */
export const forReader =
  (database: Database, read: (c: Context, sees: Sees) => Response) =>
  (c: Context): Response => {
    const sees = seesOf(database, c.req.query('user_id'))
    return sees ? read(c, sees) : refused(c, 401, 'No active account has this user id.')
  }

export const codesOf = (record: ScopeCodes): ScopeCodes => ({
  country_code: record.country_code,
  province_code: record.province_code,
  pheoc_code: record.pheoc_code,
  district_code: record.district_code,
  poe_code: record.poe_code,
})

export const NO_CODES: ScopeCodes = Object.freeze({
  country_code: null,
  province_code: null,
  pheoc_code: null,
  district_code: null,
  poe_code: null,
})
