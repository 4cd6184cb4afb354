import { countryOf } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import { resolveOwnCountryCode } from '@/core/deployment'
import type { ScopeCodes } from '@/db/recordTypes'
import { findPoe } from '@/services/poe/poeNames'

/* Which stored referrals an officer's queue shows. */

/** They look after a whole area; everybody else sees one point of entry. */
export const WIDE_QUEUE_ROLES: readonly string[] = ['NATIONAL_ADMIN', 'PHEOC_OFFICER', 'DISTRICT_SUPERVISOR']

/** A country by its two letters, its three letters or its name. */
const COUNTRY_ALIASES: readonly (readonly string[])[] = [
  ['QL', 'QLI', 'QUELARI'],
  ['QB', 'QBA', 'IBRELIA'],
  ['QH', 'QHB', 'SORVATH'],
  ['QT', 'QTO', 'DORNESA'],
]

export function sameCountry(one: unknown, other: unknown): boolean {
  const [a, b] = [one, other].map((country) =>
    String(country ?? '')
      .trim()
      .toUpperCase(),
  ) as [string, string]
  if (!a || !b) return false
  return a === b || COUNTRY_ALIASES.some((names) => names.includes(a) && names.includes(b))
}

const poes = () => globalThis.POE_MAIN?.poes ?? []

/** The values under which records may name a point of entry. */
export function poeAliases(poe: string | null | undefined): string[] {
  const entry = findPoe(poe)
  const names = [poe, entry?.poe_code, entry?.poe_name].filter((name): name is string => Boolean(name))
  return [...new Set(names)]
}

export type Officer = Partial<SessionRecord>
export type Placed = Pick<ScopeCodes, 'poe_code' | 'country_code'>

const isWide = ({ role_key }: Officer) => WIDE_QUEUE_ROLES.includes(role_key ?? '')

function inCountry(officer: Officer): (referral: Placed) => boolean {
  const country = countryOf(officer)
  const known = new Set(poes().flatMap((each) => [each.poe_code, each.poe_name]))
  return ({ country_code, poe_code }) => {
    if (sameCountry(country_code, country)) return true
    if (country_code || !poe_code) return false
    return poe_code.startsWith(`${resolveOwnCountryCode()}-`) || !known.size || known.has(poe_code)
  }
}

function atPoe({ poe_code }: Officer): (referral: Placed) => boolean {
  const aliases = poeAliases(poe_code)
  return (referral) => aliases.includes(referral.poe_code ?? '')
}

/** What the list shows; nothing for an officer without a place. */
export function listScope(officer: Officer): (referral: Placed) => boolean {
  if (isWide(officer)) return inCountry(officer)
  return officer.poe_code ? atPoe(officer) : () => false
}

/** What is counted and tidied up: everything here, where no point of entry bounds it. */
export const deviceScope = (officer: Officer): ((referral: Placed) => boolean) =>
  isWide(officer) || !officer.poe_code ? () => true : atPoe(officer)
