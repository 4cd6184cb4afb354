import type { Context } from 'hono'
import { isKnownRole, ROLE_LEVELS, type Role } from '@/access/roles'
import type { ScopeCodes } from '@/db/recordTypes'
import { accountsOf, findAccount, hashPassword, type Account } from '../accounts'
import { accepted, bodyOf, refused } from '../answers'
import { text } from '../domain/fields'
import { pageOf } from '../domain/pages'
import { codesOf, forReader, scopeOf, seesOf } from '../domain/scope'
import type { Resource } from '../resource'
import { now } from '../times'

const PASSWORD_LENGTH = 8
const LOCAL_ROLES: readonly string[] = [
  'SCREENER',
  'POE_PRIMARY',
  'POE_SECONDARY',
  'POE_DATA_OFFICER',
  'POE_ADMIN',
]
const MANAGERS: readonly Role[] = ['NATIONAL_ADMIN', 'PHEOC_OFFICER', 'DISTRICT_SUPERVISOR', 'POE_ADMIN']

/** As the directory and user administration read it: the codes stand flat and in the assignment. */
function listed(account: Account) {
  const { password_hash: _hash, has_demo_password: _demo, client_uuid: _key, ...shown } = account
  return {
    ...shown,
    name: account.full_name,
    assignment: { ...codesOf(account), is_primary: true, is_active: true },
  }
}

type Faults = Record<string, string[]>

function faultsOf(body: Record<string, unknown>, isNew: boolean): Faults {
  const password = String(body.password ?? '')
  return {
    ...(!text(body.full_name) && { full_name: ['The full name is missing.'] }),
    ...(!text(body.username) && { username: ['The username is missing.'] }),
    ...(!isKnownRole(body.role_key) && { role_key: ['This role is not known.'] }),
    ...((isNew || password) &&
      password.length < PASSWORD_LENGTH && {
        password: [`The password needs ${PASSWORD_LENGTH} characters.`],
      }),
  }
}

/** Field messages stand at the top of the answer, where user administration looks for them. */
const unfit = (c: Context, errors: Faults) =>
  c.json({ success: false, message: Object.values(errors)[0]![0], data: null, errors }, 422)

/** What an upload says of an account. */
function received(body: Record<string, unknown>) {
  const assignment = (body.assignment ?? {}) as Record<string, unknown>
  return {
    username: String(text(body.username)).toLowerCase(),
    full_name: String(text(body.full_name)),
    email: text(body.email) ?? '',
    phone: text(body.phone) ?? '',
    role_key: body.role_key as Role,
    is_active: Boolean(body.is_active),
    country_code: text(assignment.country_code) ?? text(body.country_code),
    province_code: text(assignment.province_code),
    pheoc_code: text(assignment.pheoc_code),
    district_code: text(assignment.district_code),
    poe_code: text(assignment.poe_code),
  }
}

export const users: Resource = (api, { database }) => {
  const accounts = accountsOf(database)

  const mayManage = (userId: unknown) => {
    const actor = accounts.get(Number(userId))
    return actor?.is_active === true && MANAGERS.includes(actor.role_key)
  }
  const notAllowed = (c: Context) => refused(c, 403, 'This account may not manage users.')

  /** Nobody hands out more than they have: no higher role, no place beyond their own. */
  function mayHandOut(userId: unknown, account: Pick<Account, 'role_key'> & ScopeCodes): boolean {
    const actor = accounts.get(Number(userId))!
    return ROLE_LEVELS[account.role_key] <= ROLE_LEVELS[actor.role_key] && scopeOf(actor)(account)
  }
  const tooMuch = (c: Context) =>
    refused(c, 403, 'This role or place lies beyond what your own account may give.')

  api.get(
    '/users',
    forReader(database, (c, sees) => {
      const { role_key, search, poe_code, per_page } = c.req.query()
      const sought = search?.trim().toLowerCase()
      // The directory, which asks for pages, also names those who answer for the reader's place.
      const reader = accounts.get(Number(c.req.query('user_id')))!
      const isListed = (account: Account) =>
        sees(account) || (per_page !== undefined && scopeOf(account)(reader))
      const found = [...accounts.all()].filter(
        (account) =>
          isListed(account) &&
          (!poe_code || account.poe_code === poe_code) &&
          (!role_key ||
            (role_key === 'POE_OFFICER'
              ? LOCAL_ROLES.includes(account.role_key)
              : account.role_key === role_key)) &&
          (!sought ||
            [account.full_name, account.username, account.district_code, account.poe_code].some((field) =>
              field?.toLowerCase().includes(sought),
            )),
      )
      return accepted(c, per_page ? pageOf(c, found, listed) : found.map(listed))
    }),
  )

  const isTaken = (names: { username: string; email: string }, id?: number) =>
    [names.username, names.email].some((name) => {
      const holder = name && findAccount(database, name)
      return holder && holder.id !== id
    })

  api.post('/users', async (c) => {
    const body = await bodyOf(c)
    if (!mayManage(body.user_id)) return notAllowed(c)
    const faults = faultsOf(body, true)
    const client_uuid = text(body.client_uuid)
    // Worked out first: two uploads of one account must not pass each other meanwhile.
    const password_hash = await hashPassword(String(body.password ?? ''))
    const known = client_uuid && [...accounts.all()].find((account) => account.client_uuid === client_uuid)
    if (known) return accepted(c, listed(known), 'This account exists already.')
    if (Object.keys(faults).length) return unfit(c, faults)
    const fields = received(body)
    if (!mayHandOut(body.user_id, fields)) return tooMuch(c)
    if (isTaken(fields)) return refused(c, 409, 'Username or email already taken.')
    const created_at = now()
    const account: Account = {
      id: accounts.newId(),
      ...fields,
      ...(client_uuid && { client_uuid }),
      password_hash,
      has_demo_password: false,
      last_login_at: null,
      created_at,
      updated_at: created_at,
    }
    database.write(accounts.change(account))
    return c.json({ success: true, message: 'Account created.', data: listed(account) }, 201)
  })

  /** The account that a request names and its sender may change. */
  function target(c: Context, userId: unknown): Account | Response {
    if (!mayManage(userId)) return notAllowed(c)
    const account = accounts.get(Number(c.req.param('id')))
    if (!account || !seesOf(database, userId)?.(account)) return refused(c, 404, 'No such account.')
    return mayHandOut(userId, account) ? account : tooMuch(c)
  }

  /** An administrator's slip on the own account would leave nobody signed in to mend it. */
  const locksOut = (userId: unknown, account: Account, next: Pick<Account, 'is_active' | 'role_key'>) =>
    account.id === Number(userId) && (!next.is_active || next.role_key !== account.role_key)
  const lockedOut = (c: Context) =>
    refused(c, 409, 'Nobody switches off their own account or changes its role. Ask another administrator.')

  api.patch('/users/:id', async (c) => {
    const body = await bodyOf(c)
    const account = target(c, body.user_id)
    if (account instanceof Response) return account
    const faults = faultsOf(body, false)
    if (Object.keys(faults).length) return unfit(c, faults)
    const fields = received(body)
    if (!mayHandOut(body.user_id, fields)) return tooMuch(c)
    if (locksOut(body.user_id, account, fields)) return lockedOut(c)
    if (isTaken(fields, account.id)) return refused(c, 409, 'Username or email already taken.')
    const password = body.password
      ? { password_hash: await hashPassword(String(body.password)), has_demo_password: false }
      : {}
    const changed = { ...accounts.get(account.id)!, ...fields, ...password, updated_at: now() }
    database.write(accounts.change(changed))
    return accepted(c, listed(changed), 'Account updated.')
  })

  api.patch('/users/:id/status', async (c) => {
    const body = await bodyOf(c)
    const account = target(c, body.user_id)
    if (account instanceof Response) return account
    const is_active = Boolean(body.is_active)
    if (locksOut(body.user_id, account, { ...account, is_active })) return lockedOut(c)
    const changed = { ...account, is_active, updated_at: now() }
    database.write(accounts.change(changed))
    return accepted(c, listed(changed))
  })
}
