import type { LocalUserRecord } from '@/db/accountRecord'

/* What an administrator changes of an account, and what follows the server meanwhile. */

/** Each part with the fields that hold it. The places of an assignment depend on each other. */
const PARTS = {
  role_key: ['role_key'],
  full_name: ['full_name', 'name'],
  username: ['username', 'username_ci'],
  email: ['email', 'email_ci'],
  phone: ['phone'],
  is_active: ['is_active'],
  place: ['country_code', 'province_code', 'pheoc_code', 'district_code', 'poe_code', 'assignment'],
} as const satisfies Record<string, readonly (keyof LocalUserRecord)[]>

type Fields = Partial<LocalUserRecord>
type AccountPart = keyof typeof PARTS

export const ALL_PARTS = Object.keys(PARTS) as AccountPart[]

/** The parts in which two states of an account differ. */
export const partsChanged = (before: Fields, after: Fields): AccountPart[] =>
  ALL_PARTS.filter((part) =>
    PARTS[part].some((field) => JSON.stringify(before[field]) !== JSON.stringify(after[field])),
  )

/** The fields of an account that belong to none of the edited parts. */
export function untouchedFields(account: Fields, edited: readonly string[]): Fields {
  const fields: readonly (keyof LocalUserRecord)[] = ALL_PARTS.filter(
    (part) => !edited.includes(part),
  ).flatMap((part) => PARTS[part])
  return Object.fromEntries(fields.map((field) => [field, account[field]]))
}
