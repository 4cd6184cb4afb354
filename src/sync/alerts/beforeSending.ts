import { isUnreachable, listedIn } from '@/core/http'
import type { AlertFollowup, AlertView } from '@/db/alertTypes'
import { getDeviceId } from '@/db/device'
import { contradictions, isSame, merge } from '@/db/merge'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t } from '@/i18n/displayLanguage'
import { outcomeChanges, outcomeForm, type OutcomeForm } from '@/records/alertOutcome'
import type { CaseFile, CaseOutcome } from '@/records/caseFile'
import { isOwed } from '@/records/followupState'
import { levelRank } from '@/records/poeContact'
import { forgetNumber, isSomebodyElses, isTrusted, noteNumber } from '../serverNumber'
import {
  followupIdOf,
  isOfFollowup,
  renumbered,
  renumberWrites,
  type AlertWrite,
  type AlertWriteKind,
  type QueuedAlertWrite,
} from './alertQueue'
import { alertApiRequest, SUPERSEDED, type AlertAnswer } from './alertRequest'

/*
 * The look at an alert before it is written to. Its author may have been offline for hours, a colleague quicker by
 * a minute, and a server that was restored from a backup gives its numbers out anew.
 */

/** What the server has just shown under these numbers needs no second look. */
export function noteNumbersOf({ alert, followups }: CaseFile): void {
  for (const shown of [alert, ...(followups ?? [])])
    if (shown?.client_uuid && shown.id != null) noteNumber(shown.client_uuid, shown.id)
}

/** What somebody did to an alert, beside what he had seen of it and what the server holds now. */
interface Compared {
  uid: number
  alert: Sides<Partial<AlertView>>
  outcome: Sides<OutcomeForm>
  followup: Sides<Partial<AlertFollowup>>
  /** He closes the alert over its blockers, and it has got one since that he has not seen. */
  isHeldSince: boolean
}
interface Sides<T> {
  before: T
  own: T
  there: T
}

function compared({ uid, seen, shows, along, followup_uuid, path }: AlertWrite, file: CaseFile): Compared {
  const alert = file.alert ?? {}
  const closedOver = seen?.blockers
  const followup = file.followups?.find(({ id, client_uuid }) =>
    followup_uuid ? client_uuid === followup_uuid : isOfFollowup({ path }, id),
  )
  return {
    uid,
    // What its author had not opened is no news to him.
    alert: { before: seen?.alert ?? alert, own: shows?.alert ?? {}, there: alert },
    outcome: {
      before: outcomeForm(seen?.outcome),
      own: outcomeForm({ ...seen?.outcome, ...(along ?? shows?.outcome) }),
      there: outcomeForm(file.case_outcome),
    },
    followup: { before: seen?.followup ?? {}, own: shows?.followup ?? {}, there: followup ?? {} },
    isHeldSince: Boolean(
      closedOver &&
      file.blockers?.some((each) => Number(each.created_by_user_id) !== uid && !closedOver.includes(each.id)),
    ),
  }
}

type Test = (compared: Compared) => boolean

/** Somebody else has changed one of these since the author looked. What a server leaves out is no news. */
const isNews = <T extends object>({ before, there }: Sides<T>, ...fields: (keyof T)[]): boolean =>
  fields.some((field) => there[field] != null && !isSame(there[field], before[field]))
/** The same, to something else than he does. */
const isOtherwise = <T extends object>(sides: Sides<T>, ...fields: (keyof T)[]): boolean =>
  fields.some((field) => isNews(sides, field) && !isSame(sides.there[field], sides.own[field]))

const isClosed = ({ status }: Partial<AlertView>): boolean => status === 'CLOSED'

/** Clocks differ: it counts only that there is one. */
const isPheicSince: Test = ({ alert: { before, there } }) =>
  Boolean(there.pheic_declared_at && !before.pheic_declared_at)
const hasRisen: Test = (all) =>
  levelRank(all.alert.there.routed_to_level) > levelRank(all.alert.before.routed_to_level) ||
  isPheicSince(all)

/** How the case was judged. */
const VERDICT = ['case_classification', 'lab_status', 'clinical_outcome', 'ph_action'] as const

const isContradicted: Test = ({ outcome: { before, own, there } }) =>
  contradictions(before, own, there).length > 0
const speaksAgainst = ({ case_classification, lab_status }: OutcomeForm): boolean =>
  case_classification === 'DISCARDED' || lab_status === 'NEGATIVE'
const isTwofold = (outcome: OutcomeForm): boolean =>
  speaksAgainst(outcome) && (outcome.case_classification === 'CONFIRMED' || outcome.lab_status === 'POSITIVE')
/** Laid together, the two outcomes would say of one traveller that he is a case and that he is none. */
const isTornBetween: Test = ({ outcome: { before, own, there } }) =>
  isTwofold(merge(before, own, there)) && !isTwofold(own) && !isTwofold(there)

interface Decision {
  /** It is so already: what comes again after a lost answer meets its own success, or a colleague was quicker. */
  isSo: Test
  /** What its author has not seen, and would not have decided over. */
  objections?: readonly (readonly [Test, string])[]
}

const CLOSED_SINCE = [
  ({ alert }) => isClosed(alert.there) && !isClosed(alert.before),
  'The alert has been closed meanwhile: look at it first.',
] as const satisfies readonly [Test, string]

/** Gives the alert to another level or officer. */
const handsOver = (field: 'routed_to_level' | 'current_owner_user_id', otherwise: string): Decision => ({
  isSo: ({ alert: { own, there } }) => isSame(there[field], own[field]),
  objections: [CLOSED_SINCE, [({ alert }) => isOtherwise(alert, field), otherwise]],
})
const FOLLOWUP: Decision = {
  isSo: ({ followup }) => followup.there.status === followup.own.status,
  objections: [
    [
      ({ followup }) => !isOwed(followup.there) && isOtherwise(followup, 'status'),
      'Somebody else has finished this follow-up meanwhile.',
    ],
    [
      ({ followup }) =>
        followup.own.status === 'NOT_APPLICABLE' &&
        followup.there.status === 'IN_PROGRESS' &&
        isNews(followup, 'status'),
      'Somebody else has begun this follow-up meanwhile: look at it first.',
    ],
  ],
}

/** What decides something. Where somebody else has decided since its author looked, that stands. */
const DECISIONS: Partial<Record<AlertWriteKind, Decision>> = {
  acknowledge: { isSo: ({ uid, alert }) => alert.there.acknowledged_by_user_id === uid },
  close: {
    isSo: ({ alert: { own, there } }) => isClosed(there) && there.close_category === own.close_category,
    objections: [
      CLOSED_SINCE,
      [
        ({ alert }) => isNews(alert, 'reopen_count', 'close_category'),
        'The alert has been reopened meanwhile. It was not closed again: look at it first.',
      ],
      [
        hasRisen,
        'The alert has been escalated meanwhile, or a PHEIC declared. It was not closed: look at it first.',
      ],
      [
        ({ isHeldSince }) => isHeldSince,
        'Another blocker has been added to the alert meanwhile. It was not closed: look at it first.',
      ],
      [
        (all) => isContradicted(all) || isOtherwise(all.outcome, ...VERDICT),
        'Somebody else has recorded an outcome meanwhile. The alert was not closed: look at it first.',
      ],
    ],
  },
  reopen: {
    isSo: ({ alert }) => !isClosed(alert.there),
    objections: [
      [
        ({ alert }) => isNews(alert, 'reopen_count', 'close_category'),
        'Somebody else has closed the alert anew meanwhile. It was not reopened: look at it first.',
      ],
    ],
  },
  escalate: handsOver(
    'routed_to_level',
    'Somebody else has routed the alert to another level meanwhile. It stays there.',
  ),
  reassign: handsOver(
    'current_owner_user_id',
    'Somebody else has given the alert to another officer meanwhile. It stays with that one.',
  ),
  pheic: {
    isSo: ({ alert }) => Boolean(alert.there.pheic_declared_at),
    objections: [
      CLOSED_SINCE,
      [isPheicSince, 'Somebody else has declared a PHEIC meanwhile.'],
      [
        ({ outcome: { before, there } }) => speaksAgainst(there) && !speaksAgainst(before),
        'Somebody else has found meanwhile that this is no case. No PHEIC was declared: look at it first.',
      ],
    ],
  },
  'outcome.record': {
    isSo: ({ outcome: { before, own, there } }) => !outcomeChanges(there, merge(before, own, there)).length,
    objections: [
      [
        (all) => isContradicted(all) || isTornBetween(all),
        'Somebody else has recorded an outcome meanwhile. Look at it before you change it.',
      ],
    ],
  },
  'followup.update': FOLLOWUP,
  'blocker.resolve': FOLLOWUP,
}

/** Whether the alert is as the write wants it. */
export const isSoAlready = (write: AlertWrite, file: CaseFile): boolean =>
  Boolean(DECISIONS[write.kind]?.isSo(compared(write, file)))

/** What was noted on a closing, unless the alert was closed with these words. */
export function missingNote({ kind, body }: AlertWrite, file: CaseFile | null | undefined): string | null {
  const note = kind === 'close' && (body as { close_note?: string | null }).close_note?.trim()
  return note && file?.alert?.close_reason_text?.trim() !== note ? note : null
}

/** How often the author of a change has done the same to the alert. What can't be told by name may be his. */
export const timesDone = (
  { timeline }: CaseFile,
  { shows, actor_name: author }: Pick<AlertWrite, 'shows' | 'actor_name'>,
): number =>
  timeline?.filter(
    ({ event_code, actor_name }) =>
      event_code &&
      event_code === shows?.event?.event_code &&
      (!actor_name || !author || actor_name === author),
  ).length ?? 0

/** What the close wizard records belongs to its closing: it stands or falls with it. */
export const comesWithClosing = ({ body }: AlertWrite): boolean => (body as CaseOutcome).source === 'WIZARD'

function objectionTo(write: AlertWrite, file: CaseFile, all: Compared): string | null {
  const { own, there } = all.alert
  // It is closed already, or open again: the server's own answer says more.
  if (own.status && isClosed(own) === isClosed(there)) return null
  // It had arrived, and a colleague who saw it has put things back as they were.
  if (write.was_sent && timesDone(file, write) > (write.seen?.times ?? Infinity))
    return 'Somebody else has decided otherwise meanwhile: look at the alert first.'
  const { objections } = DECISIONS[comesWithClosing(write) ? 'close' : write.kind] ?? {}
  return objections?.find(([test]) => test(all))?.[1] ?? null
}

/**
 * What the server shows of an alert. The log-in page of a network may come with any status: an error page is the
 * server's own where it comes again after the server was heard.
 */
export async function lookAtAlert({ alert_id, uid }: AlertWrite): Promise<AlertAnswer> {
  const ask = (what: string) => alertApiRequest('GET', `/alerts${what}`, { uid })
  const { pageStatus, ...first } = await ask(`/${alert_id}/case-file`)
  if (!pageStatus || !(await ask('?per_page=1')).status) return first
  const again = await ask(`/${alert_id}/case-file`)
  return { ...again, status: again.pageStatus ?? again.status }
}

/** Where an alert has gone that a restored server has been sent again: it is among the newest then. */
async function findAgain({ alert_uuid, uid }: AlertWrite): Promise<number | null> {
  const listed = listedIn<AlertView>(await alertApiRequest('GET', '/alerts?per_page=100', { uid }))
  return listed?.items.find(({ client_uuid }) => client_uuid === alert_uuid)?.id ?? null
}

/** A server that was restored may have lost the alert until somebody sends it again. */
export const ALERT_LOST = 'ALERT_LOST'
export async function lost({ alert_uuid, alert_id }: AlertWrite): Promise<AlertAnswer> {
  const stored = await dbGet(STORES.ALERTS, alert_uuid!).catch(() => null)
  // Raised here, it is this device that sends it again.
  if (stored?.device_id === getDeviceId()) await forgetNumber(STORES.ALERTS, alert_uuid!, alert_id)
  const message = t('The server does not have this alert at the moment. The change waits until it does.')
  return { ok: false, status: 0, body: { success: false, message, error: { code: ALERT_LOST } } }
}

const refused = (message: string): AlertAnswer => ({
  ok: false,
  status: 409,
  body: { success: false, message: t(message), error: { code: SUPERSEDED } },
})

/** An outcome replaces what is recorded: it waits a while for a server in trouble to show that. */
const PATIENT_LOOKS = 5

type Prepared =
  /** `isMissing`: the server has not shown the alert. If it doesn't take the write either, it has lost it. */
  | { write: AlertWrite; isMissing?: boolean }
  /** Takes the place of the server's. */
  | { answer: AlertAnswer }

/** The write as it can be sent now. A look may only help: where the server shows nothing, its answer decides. */
export async function prepareWrite(
  write: AlertWrite & Partial<Pick<QueuedAlertWrite, 'attempts'>>,
): Promise<Prepared> {
  const { kind, alert_id, alert_uuid, followup_uuid, seen } = write
  const followupId = followupIdOf(write)
  const isKnown =
    (!alert_uuid || isTrusted(alert_uuid, alert_id)) &&
    (!followup_uuid || !followupId || isTrusted(followup_uuid, followupId))
  if (isKnown && !seen) return { write }

  const answer = await lookAtAlert(write)
  if (isUnreachable(answer.status)) return { answer }
  const file = answer.ok ? (answer.body?.data as CaseFile | null | undefined) : null
  const isStranger = Boolean(alert_uuid) && isSomebodyElses(file?.alert, alert_uuid!)
  const isMissing = Boolean(alert_uuid) && answer.status === 404
  if (isStranger || isMissing) {
    const id = await findAgain(write)
    if (id && id !== alert_id) {
      renumberWrites(alert_uuid!, id)
      return prepareWrite(renumbered(write, id))
    }
  }
  if (isStranger) return { answer: await lost(write) }
  const isShownSoon = answer.status >= 500 && (write.attempts ?? 0) < PATIENT_LOOKS
  if (!file) return kind === 'outcome.record' && isShownSoon ? { answer } : { write, isMissing }
  noteNumbersOf(file)

  const all = compared(write, file)
  // Where a colleague was quicker to close it, the server's refusal has the note kept.
  if ((write.was_sent || comesWithClosing(write)) && isSoAlready(write, file) && !missingNote(write, file))
    return { answer: { ok: true, status: 200, body: null } }
  if (followup_uuid && followupId && all.followup.there.id == null)
    return { answer: refused('The server no longer has this follow-up.') }
  const objection = seen && objectionTo(write, file, all)
  if (objection) return { answer: refused(objection) }
  if (kind === 'outcome.record' && seen) {
    const { before, own, there } = all.outcome
    return { write: { ...write, body: { ...write.body, ...merge(before, own, there) } } }
  }
  return followup_uuid && followupId
    ? { write: { ...write, path: write.path.replace(`/${followupId}`, `/${all.followup.there.id}`) } }
    : { write }
}
