import { sameCountry } from '@/access/countryNames'
import { looksAfterArea } from '@/access/roles'
import { countryOf } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import { resolveOwnCountryCode } from '@/core/deployment'
import type { ScopeCodes } from '@/db/recordTypes'
import { findPoe } from '@/services/poe/poeNames'

/* Which stored referrals an officer's queue shows. */

const poes = () => globalThis.POE_MAIN?.poes ?? []

/** The values under which records may name a point of entry. */
function poeAliases(poe: string | null | undefined): string[] {
  const entry = findPoe(poe)
  const names = [poe, entry?.poe_code, entry?.poe_name].filter((name): name is string => Boolean(name))
  return [...new Set(names)]
}

export type Officer = Partial<SessionRecord>
export type Placed = Pick<ScopeCodes, 'poe_code' | 'country_code'>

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
  if (looksAfterArea(officer)) return inCountry(officer)
  return officer.poe_code ? atPoe(officer) : () => false
}

/** What is counted and tidied up: everything here, where no point of entry bounds it. */
export const deviceScope = (officer: Officer): ((referral: Placed) => boolean) =>
  looksAfterArea(officer) || !officer.poe_code ? () => true : atPoe(officer)
