import type { ReferralPriority, ReferralStatus } from '@/db/recordTypes'

/** From the referral to the end of the examination: nobody goes back. */
const STEPS: readonly ReferralStatus[] = ['OPEN', 'IN_PROGRESS', 'CLOSED']

export const isLaterStep = (status: unknown, than: unknown): boolean =>
  STEPS.indexOf(status as ReferralStatus) > STEPS.indexOf(than as ReferralStatus)

const PRIORITIES: readonly ReferralPriority[] = ['CRITICAL', 'HIGH', 'NORMAL']

/** The most urgent first; what nobody knows comes last. */
export function urgencyRank(priority: unknown): number {
  const rank = PRIORITIES.indexOf(priority as ReferralPriority)
  return rank < 0 ? PRIORITIES.length : rank
}
