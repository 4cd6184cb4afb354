/*
 * Signs accounts in and lets them set a new password with a code sent by mail. A reset runs from
 * forgot, through verify-code if the caller wants it, to reset. The pending codes sit in a map in
 * memory under the account's id, so a restart drops them and a newer code replaces the older one.
 * Verify-code and reset both go through checkCode and so share one count of wrong tries.
 */
import { randomInt } from 'node:crypto'
import { accountsOf, findAccount, hashPassword, isPassword, type Account } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import type { Resource } from '../resource'
import { now } from '../times'

const CODE_LIFE_MS = 15 * 60_000
const CODE_COOLDOWN_MS = 60_000
const CODE_TRIES = 5
const PASSWORD_LENGTH = 12

interface ResetCode {
  code: string
  sentAt: number
  wrongTries: number
}

function userData(account: Account) {
  // Whatever is not taken out here goes to the device, so a new account field that must stay on
  // the server has to be named in this line.
  const { password_hash: _hash, has_demo_password: _demo, client_uuid: _key, ...shown } = account
  const { country_code, province_code, pheoc_code, district_code, poe_code } = account
  const assignment = {
    country_code,
    province_code,
    pheoc_code,
    district_code,
    poe_code,
    is_primary: true,
    is_active: true,
  }
  return {
    ...shown,
    name: account.full_name,
    email_verified_at: account.created_at,
    assignment,
    all_assignments: [assignment],
  }
}

function passwordFaults(password: string, confirmation: unknown): string[] {
  // Counts the kinds of character present: "password1234" has two and fails, "abcDEF123456" has
  // three and passes.
  const kinds = [/[a-z]/, /[A-Z]/, /[0-9]/, /[^a-zA-Z0-9]/].filter((kind) => kind.test(password)).length
  return [
    ...(password.length < PASSWORD_LENGTH
      ? [`The password needs ${PASSWORD_LENGTH} characters or more.`]
      : []),
    ...(kinds < 3 ? ['The password needs three of: lower case, upper case, number, symbol.'] : []),
    ...(password === confirmation ? [] : ['The two passwords differ.']),
  ]
}

export const auth: Resource = (api, { database, sendMail }) => {
  const accounts = accountsOf(database)
  const codes = new Map<number, ResetCode>()
  // Checked when there is no such account, so that the answer takes as long as for a real one.
  const nobody = hashPassword('')

  api.post('/auth/login', async (c) => {
    const { login, password } = await bodyOf(c)
    if (!login || !password)
      return invalid(c, {
        ...(login ? {} : { login: ['Enter your username or email.'] }),
        ...(password ? {} : { password: ['Enter your password.'] }),
      })
    const account = findAccount(database, login)
    const matches = await isPassword(String(password), account?.password_hash ?? (await nobody))
    // A match alone proves nothing, since it may have been made against the stand-by hash; the
    // account must exist too.
    if (!account || !matches)
      return refused(c, 401, 'Invalid credentials.', {
        reason: 'The username or the password is not right.',
      })
    if (!account.is_active)
      return refused(c, 403, 'This account is not active.', {
        reason: 'Ask your administrator to enable it.',
      })
    const signedIn = { ...account, last_login_at: now() }
    database.write(accounts.change(signedIn))
    return accepted(c, userData(signedIn), 'Signed in.')
  })

  api.post('/auth/password/forgot', async (c) => {
    const { login } = await bodyOf(c)
    if (!login) return invalid(c, { login: ['Enter your username or email.'] })
    const account = findAccount(database, login)
    const held = account && codes.get(account.id)
    // Within a minute of the last code no other is made or mailed, yet the answer below stays the
    // same, as it does for an unknown account.
    if (account && !(held && Date.now() - held.sentAt < CODE_COOLDOWN_MS)) {
      // The draw runs from 0 to 999999 and is kept as text, so 42 becomes "000042".
      const code = String(randomInt(1_000_000)).padStart(6, '0')
      codes.set(account.id, { code, sentAt: Date.now(), wrongTries: 0 })
      sendMail({ to: account.email, username: account.username, code })
    }
    return accepted(c, null, 'If that account exists, a reset code has been sent.', {
      cooldown_secs: CODE_COOLDOWN_MS / 1000,
    })
  })

  /** The account whose code this is, or why it is refused. */
  function checkCode(login: unknown, code: unknown): Account | string {
    const account = findAccount(database, login)
    const held = account && codes.get(account.id)
    if (!held || Date.now() - held.sentAt > CODE_LIFE_MS) return 'That code is invalid or expired.'
    // Tested before the comparison, so after five wrong tries even the right code is refused until
    // forgot stores a new one with its count at 0.
    if (held.wrongTries >= CODE_TRIES) return 'Too many attempts. Request a new code.'
    // A right code is not used up here, which lets verify-code accept it and reset accept it
    // again.
    if (held.code === String(code)) return account
    held.wrongTries += 1
    return 'That code is invalid or expired.'
  }

  api.post('/auth/password/verify-code', async (c) => {
    const { login, code } = await bodyOf(c)
    const checked = checkCode(login, code)
    return typeof checked === 'string' ? refused(c, 422, checked) : accepted(c, null, 'Code accepted.')
  })

  api.post('/auth/password/reset', async (c) => {
    const { login, code, password, password_confirmation } = await bodyOf(c)
    const checked = checkCode(login, code)
    if (typeof checked === 'string') return refused(c, 422, checked)
    const faults = passwordFaults(String(password ?? ''), password_confirmation)
    if (faults.length) return invalid(c, { password: faults })
    const password_hash = await hashPassword(String(password))
    // The code goes only once the new password has passed its rules, so a refused password can be
    // corrected with the same code.
    codes.delete(checked.id)
    // The account is read again because hashing was awaited: spreading the older copy could undo a
    // change stored meanwhile.
    database.write(
      accounts.change({
        ...accounts.get(checked.id)!,
        password_hash,
        has_demo_password: false,
        updated_at: now(),
      }),
    )
    return accepted(c, null, 'Password updated.')
  })
}
