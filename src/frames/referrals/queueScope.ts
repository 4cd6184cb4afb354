import { seenBy, type ScopedUser } from '@/access/scope'
import type { ScopeCodes } from '@/db/recordTypes'
import { findPoe } from '@/services/poe/poeNames'

/** Under these values records name a point of entry. */
export function poeAliases(poe: string | null | undefined): string[] {
  const entry = findPoe(poe)
  return [...new Set([poe, entry?.poe_code, entry?.poe_name])].filter((name) => typeof name === 'string')
}

/** Which stored referrals are the officer's: as in the registers, but some name his point of entry in another way. */
export function queueScope(officer: ScopedUser): (referral: Partial<ScopeCodes>) => boolean {
  const isSeen = seenBy(officer)
  const aliases = poeAliases(officer.poe_code)
  return (referral) =>
    isSeen(referral) ||
    (aliases.includes(referral.poe_code ?? '') && isSeen({ ...referral, poe_code: officer.poe_code }))
}
