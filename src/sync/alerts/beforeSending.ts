import { listedIn } from '@/core/http'
import type { AlertView } from '@/db/alertTypes'
import { getDeviceId } from '@/db/device'
import { contradictions, isSame, merge } from '@/db/merge'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t } from '@/i18n/displayLanguage'
import { outcomeChanges, outcomeForm } from '@/records/alertOutcome'
import type { CaseFile, CaseOutcome } from '@/records/caseFile'
import { isOwed } from '@/records/followupState'
import { forgetNumber, isSomebodyElses, isTrusted, noteNumber } from '../serverNumber'
import { followupIdOf, renumbered, renumberWrites, type AlertWrite, type AlertWriteKind } from './alertQueue'
import { alertApiRequest, noAnswer, SUPERSEDED, type AlertAnswer } from './alertRequest'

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
  body: { success: false, message, error: { code: SUPERSEDED } },
})

/** What a command decides. Where somebody else has decided since its author looked, that stands. */
const DECISIONS: Partial<
  Record<AlertWriteKind, { fields: readonly (keyof AlertView)[]; otherwise: string }>
> = {
  close: {
    fields: ['reopen_count', 'close_category'],
    otherwise: 'The alert has been reopened meanwhile. It was not closed again: look at it first.',
  },
  reopen: {
    fields: ['reopen_count', 'close_category'],
    otherwise: 'Somebody else has closed the alert anew meanwhile. It was not reopened: look at it first.',
  },
  escalate: {
    fields: ['routed_to_level'],
    otherwise: 'Somebody else has routed the alert to another level meanwhile. It stays there.',
  },
  reassign: {
    fields: ['current_owner_user_id', 'current_owner_level'],
    otherwise: 'Somebody else has given the alert to another officer meanwhile. It stays with that one.',
  },
  pheic: { fields: ['pheic_declared_at'], otherwise: 'Somebody else has declared a PHEIC meanwhile.' },
}

/** How the case was judged. */
const VERDICT = ['case_classification', 'lab_status', 'clinical_outcome', 'ph_action'] as const

/** Neither as the author saw it nor as he leaves it: somebody else has decided since. */
function isOtherwise<T extends object>(
  fields: readonly (keyof T)[],
  there: T | null | undefined,
  seen: T | null | undefined,
  own: T | null | undefined,
): boolean {
  return fields.some(
    (field) => !isSame(there?.[field], seen?.[field]) && !isSame(there?.[field], own?.[field]),
  )
}

/** What the close wizard records belongs to its closing: it stands or falls with it. */
const isProposed = ({ body }: AlertWrite): boolean => (body as CaseOutcome).source === 'WIZARD'

/** An outcome as its author saw it, as he leaves it with what he sent, and as it is recorded now. */
const outcomesOf = (
  { seen }: AlertWrite,
  sent: CaseOutcome | undefined,
  recorded: CaseFile['case_outcome'],
) => ({
  before: outcomeForm(seen?.outcome),
  own: outcomeForm({ ...seen?.outcome, ...sent }),
  there: outcomeForm(recorded),
})
type Outcomes = ReturnType<typeof outcomesOf>

const isContradicted = ({ before, own, there }: Outcomes) => contradictions(before, own, there).length > 0
/** Nobody closes an alert over a judgement that he has not seen. */
const isJudgedAnew = (outcomes: Outcomes): boolean =>
  isContradicted(outcomes) || isOtherwise(VERDICT, outcomes.there, outcomes.before, outcomes.own)

function objectionTo(write: AlertWrite, { alert, case_outcome }: CaseFile): string | null {
  const { seen, shows } = write
  const kind = isProposed(write) ? 'close' : write.kind
  const decision = DECISIONS[kind]
  if (!decision || !seen?.alert || !alert) return null
  const isAboutClosing = kind === 'close' || kind === 'reopen'
  // It is so already: the server's own answer says more.
  if (isAboutClosing && (alert.status === 'CLOSED') === (kind === 'close')) return null
  const told = decision.fields.filter((field) => alert[field] !== undefined)
  if (isOtherwise(told, alert, seen.alert, isAboutClosing ? null : shows?.alert)) return t(decision.otherwise)
  return write.kind === 'close' && isJudgedAnew(outcomesOf(write, write.along, case_outcome))
    ? t('Somebody else has recorded an outcome meanwhile. The alert was not closed: look at it first.')
    : null
}

/** The outcome as it is recorded now, with what its author changed laid over it; or why that can't be. */
function outcomeNow(write: AlertWrite, { alert, case_outcome }: CaseFile): object | string {
  const sent = write.body as CaseOutcome
  const outcomes = outcomesOf(write, sent, case_outcome)
  const { before, own, there } = outcomes
  // It has arrived before, and only the answer was lost.
  if (!outcomeChanges(there, own).length) return sent
  if (isProposed(write)) {
    if (alert?.status === 'CLOSED')
      return t('The alert has been closed meanwhile. The outcome recorded there stands.')
    if (isJudgedAnew(outcomes))
      return t('Somebody else has recorded an outcome meanwhile. The alert was not closed: look at it first.')
  } else if (isContradicted(outcomes))
    return t('Somebody else has recorded an outcome meanwhile. Look at it before you change it.')
  return { ...sent, ...merge(before, own, there) }
}

/** Where an alert has gone that a restored server has been sent again: it is among the newest then. */
async function findAgain({ alert_uuid, alert_id, uid }: AlertWrite): Promise<number | null> {
  const stored = await dbGet(STORES.ALERTS, alert_uuid!).catch(() => null)
  // Raised here, it is this device that sends it again.
  if (stored?.device_id === getDeviceId()) await forgetNumber(STORES.ALERTS, alert_uuid!, alert_id)
  const listed = listedIn<AlertView>(await alertApiRequest('GET', '/alerts?per_page=100', { uid }))
  return listed?.items.find(({ client_uuid }) => client_uuid === alert_uuid)?.id ?? null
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
  const { kind, alert_id, alert_uuid, followup_uuid, uid, seen, shows } = write
  const followupId = followupIdOf(write)
  const isKnown =
    (!alert_uuid || isTrusted(alert_uuid, alert_id)) &&
    (!followup_uuid || !followupId || isTrusted(followup_uuid, followupId))
  if (isKnown && !seen) return { write }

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
  if (objection) return { answer: refused(objection) }
  if (kind === 'outcome.record' && seen) {
    const body = outcomeNow(write, file)
    return typeof body === 'string' ? { answer: refused(body) } : { write: { ...write, body } }
  }
  if (!followup_uuid || !followupId) return { write }
  const there = file.followups?.find(({ client_uuid }) => client_uuid === followup_uuid)
  if (there?.id == null) return { answer: refused(t('The server no longer has this follow-up.')) }
  if (!isOwed(there) && isOtherwise(['status'], there, seen?.followup, shows?.followup))
    return { answer: refused(t('Somebody else has finished this follow-up meanwhile.')) }
  return { write: { ...write, path: write.path.replace(`/${followupId}`, `/${there.id}`) } }
}
