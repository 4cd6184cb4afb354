import type { AlertView } from '@/db/alertTypes'
import { getDeviceId } from '@/db/device'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t } from '@/i18n/displayLanguage'
import { outcomeChanges } from '@/records/alertOutcome'
import type { CaseFile, CaseOutcome } from '@/records/caseFile'
import { forgetNumber, isSomebodyElses, isTrusted, noteNumber } from '../serverNumber'
import { followupIdOf, renumbered, renumberWrites, type AlertWrite } from './alertQueue'
import { alertApiRequest, noAnswer, type AlertAnswer } from './alertRequest'

/*
 * The look at an alert before it is written to. Its author may have been offline for hours, a colleague quicker by
 * a minute, and a server that was restored from a backup gives its numbers out anew.
 */

/** What the server has just shown under these numbers needs no second look. */
export function noteNumbersOf({ alert, followups }: CaseFile): void {
  for (const shown of [alert, ...(followups ?? [])])
    if (shown?.client_uuid && shown.id != null) noteNumber(shown.client_uuid, shown.id)
}

const refused = (message: string): AlertAnswer => ({
  ok: false,
  status: 409,
  body: { success: false, message },
})

function objectionTo(
  { body, outcome_seen }: AlertWrite,
  { alert, case_outcome }: CaseFile,
): AlertAnswer | null {
  if (outcome_seen === undefined) return null
  const sent = body as CaseOutcome
  // It has arrived before, and only the answer was lost.
  if (!outcomeChanges(case_outcome, sent).length) return null
  if (alert?.status === 'CLOSED' && sent.source === 'WIZARD')
    return refused(t('The alert has been closed meanwhile. The outcome recorded there stands.'))
  if (outcomeChanges(case_outcome, outcome_seen).length)
    return refused(
      sent.source === 'WIZARD'
        ? t('Somebody else has recorded an outcome meanwhile. The alert was not closed: look at it first.')
        : t('Somebody else has recorded an outcome meanwhile. Look at it before you change it.'),
    )
  return null
}

/** Where an alert has gone that a restored server has been sent again: it is among the newest then. */
async function findAgain({ alert_uuid, alert_id, uid }: AlertWrite): Promise<number | null> {
  const stored = await dbGet(STORES.ALERTS, alert_uuid!).catch(() => null)
  // Raised here, it is this device that sends it again.
  if (stored?.device_id === getDeviceId()) await forgetNumber(STORES.ALERTS, alert_uuid!, alert_id)
  const { body } = await alertApiRequest('GET', '/alerts?per_page=100', { uid })
  const { items = [] } = (body?.data ?? {}) as { items?: AlertView[] }
  return items.find(({ client_uuid }) => client_uuid === alert_uuid)?.id ?? null
}

/** A server that was restored may have lost the alert until somebody sends it again. */
export const ALERT_LOST = 'ALERT_LOST'
const lost = (): AlertAnswer => {
  const message = t('The server does not have this alert at the moment. The change waits until it does.')
  return { ok: false, status: 0, body: { success: false, message, error: { code: ALERT_LOST } } }
}

/** The write as it can be sent now, or the answer that takes the place of the server's. */
export async function prepareWrite(
  write: AlertWrite,
): Promise<{ write: AlertWrite } | { answer: AlertAnswer }> {
  const { alert_id, alert_uuid, followup_uuid, uid, outcome_seen } = write
  const followupId = followupIdOf(write)
  const isKnown =
    (!alert_uuid || isTrusted(alert_uuid, alert_id)) &&
    (!followup_uuid || !followupId || isTrusted(followup_uuid, followupId))
  if (isKnown && outcome_seen === undefined) return { write }

  const answer = await alertApiRequest('GET', `/alerts/${alert_id}/case-file`, { uid })
  const file = answer.body?.data as CaseFile | null | undefined
  if (alert_uuid && (answer.status === 404 || isSomebodyElses(file?.alert, alert_uuid))) {
    const id = await findAgain(write)
    if (!id || id === alert_id) return { answer: lost() }
    renumberWrites(alert_uuid, id)
    return prepareWrite(renumbered(write, id))
  }
  if (!answer.ok) return { answer }
  if (!file) return { answer: noAnswer('Unreadable answer') }
  noteNumbersOf(file)

  const objection = objectionTo(write, file)
  if (objection) return { answer: objection }
  if (!followup_uuid || !followupId) return { write }
  const there = file.followups?.find(({ client_uuid }) => client_uuid === followup_uuid)
  if (there?.id == null) return { answer: refused(t('The server no longer has this follow-up.')) }
  return { write: { ...write, path: write.path.replace(`/${followupId}`, `/${there.id}`) } }
}
