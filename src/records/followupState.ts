import { isFlagSet } from '@/core/text'
import type { AlertFollowup } from '@/db/alertTypes'

/** Nobody has finished the follow-up or found it needless. */
export const isOwed = ({ status }: Pick<AlertFollowup, 'status'>): boolean =>
  status !== 'COMPLETED' && status !== 'NOT_APPLICABLE'

/** The alert can't be closed before it is done. */
export const blocksClosure = (followup: Pick<AlertFollowup, 'status' | 'blocks_closure'>): boolean =>
  isFlagSet(followup.blocks_closure) && isOwed(followup)
