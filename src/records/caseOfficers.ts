import type { SecondaryCase } from '@/db/recordTypes'
import { isFinished } from './caseOutcome'

/* Which officers of this phone have done what to a case. */

/** Who worked on it last. */
export const officerOf = ({ saved_by_user_ids, opened_by_user_id }: SecondaryCase): number | null =>
  saved_by_user_ids?.at(-1) ?? opened_by_user_id

/**
 * Whether an officer has finished it himself. That takes its drafts away; an ending that the server tells leaves them.
 */
export const hasFinished = (userId: number | null, record: SecondaryCase): boolean =>
  isFinished(record) && record.form_draft === null && officerOf(record) === userId

/** Who has typed something that is in no save. Who has only looked at the case is none of them. */
export const draftersOf = ({ form_draft }: Pick<SecondaryCase, 'form_draft'>): number[] =>
  (Object.entries(form_draft ?? {}) as [string, { is_typed?: boolean }][])
    .filter(([, { is_typed }]) => is_typed !== false)
    .map(([id]) => Number(id))
