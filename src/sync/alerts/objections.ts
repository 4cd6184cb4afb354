import { t } from '@/i18n/displayLanguage'
import { outcomeChanges } from '@/records/alertOutcome'
import type { CaseFile, CaseOutcome } from '@/records/caseFile'
import type { AlertWrite } from './alertQueue'
import { alertApiRequest, type AlertAnswer } from './alertRequest'

const refused = (message: string): AlertAnswer => ({
  ok: false,
  status: 409,
  body: { success: false, message },
})

/**
 * What speaks against sending a change, asked of the server just before: its author may have been offline for
 * hours, or a colleague quicker by a minute. Null when nothing does.
 */
export async function objectionTo(write: AlertWrite): Promise<AlertAnswer | null> {
  const { alert_id, uid, outcome_seen } = write
  if (outcome_seen === undefined) return null
  const answer = await alertApiRequest('GET', `/alerts/${alert_id}/case-file`, { uid })
  if (!answer.ok) return answer
  const { alert, case_outcome } = (answer.body?.data ?? {}) as CaseFile
  const sent = write.body as CaseOutcome
  // It has arrived before, and only the answer was lost.
  if (!outcomeChanges(case_outcome, sent).length) return null
  if (alert?.status === 'CLOSED' && sent.source === 'WIZARD')
    return refused(t('The alert has been closed meanwhile. The outcome recorded there stands.'))
  if (outcomeChanges(case_outcome, outcome_seen).length)
    return refused(t('Somebody else has recorded an outcome meanwhile. Look at it before you change it.'))
  return null
}
