import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { ROLES, type Role } from '@/access/roles'
import type { ScopeCodes } from '@/db/recordTypes'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import type { Database } from './store/database'
import { now } from './times'

export interface Account extends ScopeCodes {
  id: number
  /** The name under which a device sent it; a repeat finds it by this. */
  client_uuid?: string
  username: string
  full_name: string
  email: string
  phone: string
  role_key: Role
  is_active: boolean
  password_hash: string
  /** Still the password that the demonstration accounts share. */
  has_demo_password: boolean
  last_login_at: string | null
  created_at: string
  updated_at: string
}

const derive = promisify<string, Buffer, number, Buffer>(scrypt)
const HASH_BYTES = 32

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString('hex')}:${(await derive(password, salt, HASH_BYTES)).toString('hex')}`
}

export async function isPassword(password: string, hash: string): Promise<boolean> {
  const [salt = '', expected = ''] = hash.split(':')
  const derived = await derive(password, Buffer.from(salt, 'hex'), HASH_BYTES)
  return timingSafeEqual(derived, Buffer.from(expected, 'hex'))
}

export const accountsOf = (database: Database) => database.table<Account>('accounts')

export function findAccount(database: Database, login: unknown): Account | undefined {
  const wanted = String(login ?? '')
    .trim()
    .toLowerCase()
  return [...accountsOf(database).all()].find(
    ({ username, email }) => username === wanted || email.toLowerCase() === wanted,
  )
}

const DEMO_NAMES: Record<Role, string> = {
  NATIONAL_ADMIN: 'Nadia Ferrow',
  PHEOC_OFFICER: 'Osric Halden',
  DISTRICT_SUPERVISOR: 'Dela Marrick',
  POE_ADMIN: 'Aldo Penwarren',
  POE_PRIMARY: 'Priya Lorne',
  POE_SECONDARY: 'Samuel Okart',
  POE_DATA_OFFICER: 'Dorit Vance',
  SCREENER: 'Sefa Tolland',
}

/** A referral is taken over at its own point of entry, so the officers of one chain share it. */
const AT_THE_BORDER: readonly Role[] = ['POE_DATA_OFFICER', 'SCREENER']

function stationOf(role: Role): ScopeCodes {
  const kind = AT_THE_BORDER.includes(role) ? 'land_border' : 'airport'
  const poe = BUILTIN_POE_BUNDLE.poes.find((entry) => entry.is_major_entry && entry.poe_type === kind)
  if (!poe) throw new Error(`The built-in points of entry name no major ${kind}`)
  const region = role !== 'NATIONAL_ADMIN'
  const district = region && role !== 'PHEOC_OFFICER'
  return {
    country_code: poe.country,
    province_code: region ? poe.admin_level_1 : null,
    pheoc_code: region ? poe.regional_cluster_or_rpheoc : null,
    district_code: district ? poe.district : null,
    poe_code: district && role !== 'DISTRICT_SUPERVISOR' ? poe.poe_code : null,
  }
}

/** One account a role, all with one password until their holders change it. */
export async function prepareDemoAccounts(database: Database, password: string): Promise<void> {
  const accounts = accountsOf(database)
  const existing = [...accounts.all()]
  const sharing = existing.find((account) => account.has_demo_password)
  if (sharing && !(await isPassword(password, sharing.password_hash))) {
    const password_hash = await hashPassword(password)
    database.write(
      ...existing
        .filter((account) => account.has_demo_password)
        .map((account) => accounts.change({ ...account, password_hash })),
    )
  }

  const missing = Object.values(ROLES).filter(
    (role) => !existing.some(({ username }) => username === role.toLowerCase()),
  )
  if (!missing.length) return
  const password_hash = sharing ? accounts.get(sharing.id)!.password_hash : await hashPassword(password)
  const created_at = now()
  database.write(
    ...missing.map((role, at) =>
      accounts.change({
        id: accounts.newId(),
        username: role.toLowerCase(),
        full_name: DEMO_NAMES[role],
        email: `${role.toLowerCase()}@example.org`,
        phone: `+99055010000${at + 1}`,
        role_key: role,
        is_active: true,
        ...stationOf(role),
        password_hash,
        has_demo_password: true,
        last_login_at: null,
        created_at,
        updated_at: created_at,
      }),
    ),
  )
}
