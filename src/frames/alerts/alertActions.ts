import { readSignedInUser } from '@/access/session'
import { newUuid } from '@/core/ids'
import type { AlertFollowup, AlertView, FollowupStatus } from '@/db/alertTypes'
import { t, tWith } from '@/i18n/displayLanguage'
import { alertName } from '@/records/alertName'
import type { BreachReport, CaseFile, CaseOutcome } from '@/records/caseFile'
import { callNotifier } from '@/services/callNotifier'
import { isOfFollowup, type AlertWrite, type AlertWriteKind } from '@/sync/alerts/alertQueue'
import { timesDone } from '@/sync/alerts/beforeSending'
import { tavrinToast } from '@/ui/toast'
import type { AlertWriteResult, WriteTexts } from './alertWrite'

const LONGEST_SNIPPET = 80

interface CloseRequest {
  close_category?: string | null
  close_note?: string | null
  merged_into_alert_id?: number | string | null
  override_blocking_followups?: boolean | 0 | 1
  override_reason?: string
}
export interface BlockerResolution {
  resolution: 'COMPLETED' | 'NOT_APPLICABLE'
  reason: string
  evidence_ref?: string | null
}
interface EvidenceRecord {
  category?: string
  title?: string
  description?: string | null
  file_ref?: string | null
  file_mime?: string | null
  file_size_bytes?: number | null
  external_url?: string | null
  visibility?: string
}

type Address = [method: AlertWrite['method'], path: string]

interface Effects extends WriteTexts, Pick<AlertWrite, 'shows' | 'along'> {
  /** What the officer had before him, where that is not what is shown now. */
  file?: CaseFile | null
  /** The follow-ups over which he closes the alert. */
  blockers?: AlertFollowup['id'][]
}

interface ChangedAlert {
  id: number
  write: (write: AlertWrite, texts: WriteTexts) => Promise<AlertWriteResult>
  caseFileNow: () => CaseFile | null
}

/** Read at each write: phones go from hand to hand. */
export const actingUser = () => Number(readSignedInUser().id) || 0
const nameOfActingUser = () => readSignedInUser().full_name || readSignedInUser().username || null
const now = () => new Date().toISOString()

/** What shows later whether somebody else has decided meanwhile, and by what alerts are counted. */
const SEEN_FIELDS = [
  'status',
  'risk_level',
  'routed_to_level',
  'current_owner_user_id',
  'current_owner_level',
  'pheic_declared_at',
  'close_category',
  'reopen_count',
] as const satisfies readonly (keyof AlertView)[]

/** What can be done to an alert: what is sent, seen at once, said, and told by a notice. */
export function alertActions({ id, write, caseFileNow }: ChangedAlert) {
  const alertNow = () => caseFileNow()?.alert ?? null
  /** The alert as it was shown when Close was pressed: what others make of it since, the wizard covers. */
  let closedFrom: AlertView | null = null

  async function act(
    kind: AlertWriteKind,
    [method, path]: Address,
    body: object,
    { shows, along, blockers, file = caseFileNow(), ...texts }: Effects = {},
    notify: (result: AlertWriteResult) => void = () => {},
  ): Promise<AlertWriteResult> {
    const followup = file?.followups?.find((each) => isOfFollowup({ path }, each.id))
    const actor_name = nameOfActingUser()
    const seen = {
      alert: file?.alert
        ? Object.fromEntries(SEEN_FIELDS.map((field) => [field, file.alert![field]]))
        : undefined,
      followup: followup && { status: followup.status },
      outcome: file?.case_outcome ?? null,
      times: file ? timesDone(file, { shows, actor_name }) : undefined,
      blockers,
    }
    const made: AlertWrite = {
      method,
      path,
      body,
      uid: actingUser(),
      actor_name,
      kind,
      alert_id: id,
      alert_uuid: file?.alert?.client_uuid,
      alert_name: file ? alertName(file) : undefined,
      followup_uuid: followup?.client_uuid,
      ...(shows && { shows, seen, along }),
    }
    const result = await write(made, texts)
    // "Escalated" would be wrong of an alert that was found closed.
    if (result.ok && (!result.alreadyClosed || kind === 'close')) notify(result)
    return result
  }

  const onAlert = (method: AlertWrite['method'], action: string): Address => [
    method,
    `/alerts/${id}/${action}`,
  ]
  const onFollowup = (followupId: number | string, action = ''): string =>
    `/alert-followups/${encodeURIComponent(followupId)}${action}`

  const actions = {
    acknowledge: () =>
      act(
        'acknowledge',
        onAlert('PATCH', 'acknowledge'),
        {},
        {
          shows: {
            alert: {
              status: 'ACKNOWLEDGED',
              acknowledged_at: now(),
              acknowledged_by_user_id: actingUser(),
              acknowledged_by_name: nameOfActingUser(),
            },
            event: { event_code: 'ACKNOWLEDGED', summary: 'Alert acknowledged' },
          },
          done: t('Alert acknowledged.'),
        },
        () => callNotifier('notifyAcknowledged', alertNow(), actingUser()),
      ),

    /** Close was pressed, perhaps in a list. What that leaves out of the alert is no news; its level may be null. */
    startClosing(listed?: AlertView) {
      const held = alertNow()
      const routed_to_level = listed?.routed_to_level ?? held?.routed_to_level
      closedFrom = held && { ...held, ...listed, routed_to_level }
    },

    /** With an outcome that is recorded first. Refused for its own sake, it does not keep the alert open. */
    close: (request: CloseRequest = {}, outcome?: CaseOutcome | null) => {
      const held = caseFileNow()
      const file = held && { ...held, alert: closedFrom ?? held.alert }
      const blockers = request.override_blocking_followups ? file?.blockers?.map(({ id }) => id) : undefined
      // Both are kept before either is answered: the page may end meanwhile. They go one after the other.
      if (outcome) void actions.recordOutcome(outcome, { isWithNext: true, blockers, file })
      const close_category = request.close_category ?? null
      const close_note = request.close_note ?? null
      const override = request.override_blocking_followups && {
        override_blocking_followups: 1,
        override_reason: request.override_reason,
      }
      return act(
        'close',
        onAlert('PATCH', 'close'),
        {
          close_category,
          close_note,
          merged_into_alert_id: request.merged_into_alert_id ?? null,
          ...override,
        },
        {
          shows: {
            alert: {
              status: 'CLOSED',
              close_category,
              close_note,
              close_reason_text: close_note,
              closed_at: now(),
            },
            event: { event_code: 'CLOSED', summary: `Alert closed (${close_category || 'note'})` },
          },
          along: outcome ?? undefined,
          file,
          blockers,
          done: t('Alert closed.'),
          failed: t('Close failed.'),
        },
        () => callNotifier('notifyClosed', alertNow(), { close_category }),
      )
    },

    reopen: (reason: string) =>
      act(
        'reopen',
        onAlert('POST', 'reopen'),
        { reason },
        {
          shows: {
            alert: {
              status: 'ACKNOWLEDGED',
              closed_at: null,
              reopen_count: (alertNow()?.reopen_count ?? 0) + 1,
            },
            event: { event_code: 'ALERT_REOPENED', summary: `Alert reopened — ${reason}`, severity: 'WARN' },
          },
          done: t('Alert reopened.'),
        },
        () => callNotifier('notifyReopened', alertNow(), reason),
      ),

    reassign: (
      { owner_user_id, level, reason }: { owner_user_id: number; level?: string | null; reason?: string },
      more: Pick<Effects, 'file'> = {},
    ) =>
      act(
        'reassign',
        onAlert('POST', 'reassign'),
        { owner_user_id, level, reason },
        {
          shows: {
            alert: { current_owner_user_id: owner_user_id, current_owner_level: level ?? null },
            event: { event_code: 'REASSIGNED', summary: `Reassigned to user #${owner_user_id}` },
          },
          done: t('Owner reassigned.'),
          ...more,
        },
        () => callNotifier('notifyReassigned', alertNow(), owner_user_id),
      ),

    escalate: (
      { to_level, reason, notify = false }: { to_level: string; reason: string; notify?: boolean },
      more: Pick<Effects, 'file'> = {},
    ) =>
      act(
        'escalate',
        onAlert('POST', 'escalate'),
        { to_level, reason, notify },
        {
          shows: {
            alert: { routed_to_level: to_level },
            event: { event_code: 'ESCALATED', summary: `Escalated → ${to_level}` },
          },
          done: tWith('Escalated to {level}.', { level: to_level }),
          ...more,
        },
        () => callNotifier('notifyEscalated', alertNow(), to_level),
      ),

    declarePheic: (reason: string) =>
      act(
        'pheic',
        onAlert('POST', 'pheic-declare'),
        { reason, notify: true },
        {
          shows: {
            alert: { routed_to_level: 'NATIONAL', pheic_declared_at: now() },
            event: { event_code: 'PHEIC_DECLARED', summary: 'PHEIC declared', severity: 'CRITICAL' },
          },
          done: t('PHEIC pathway entered.'),
        },
        () => callNotifier('notifyPheic', alertNow(), reason),
      ),

    addFollowup: (followup: AlertFollowup) => {
      const client_uuid = followup.client_uuid || newUuid()
      const created_by_user_id = followup.created_by_user_id || actingUser()
      return act(
        'followup.add',
        onAlert('POST', 'followups'),
        { ...followup, created_by_user_id, client_uuid },
        { done: t('Follow-up added.') },
        ({ body }) => {
          void callNotifier('notifyFollowupCreated', alertNow(), { title: 'New follow-up' })
          const followup_id = (body?.data as { id?: number } | null | undefined)?.id ?? client_uuid
          const { due_at } = followup
          const alert_uuid = alertNow()?.client_uuid
          if (due_at) void callNotifier('scheduleFollowup', { followup_id, alert_id: id, alert_uuid, due_at })
        },
      )
    },

    updateFollowup: (followupId: number | string, changes: { status: FollowupStatus; reason?: string }) =>
      act('followup.update', ['PATCH', onFollowup(followupId)], changes, {
        shows: { followup: { status: changes.status } },
      }),

    resolveBlocker: (
      followupId: number | string,
      { resolution, reason, evidence_ref = null }: BlockerResolution,
    ) =>
      act(
        'blocker.resolve',
        ['POST', onFollowup(followupId, '/resolve-blocker')],
        { resolution, reason, evidence_ref },
        { shows: { followup: { status: resolution } }, done: t('Blocker resolved.') },
      ),

    recordOutcome: (outcome: CaseOutcome, more: Pick<Effects, 'file' | 'isWithNext' | 'blockers'> = {}) =>
      act('outcome.record', onAlert('POST', 'case-outcome'), outcome, {
        shows: {
          outcome,
          event: {
            event_code: 'CASE_OUTCOME_RECORDED',
            event_category: 'CLINICAL',
            summary: `Case classified as ${outcome.case_classification || 'UNKNOWN'}`,
          },
        },
        done: t('Outcome recorded.'),
        ...more,
      }),

    postComment: (
      text: string,
      { parent_id = null, visibility = 'INTERNAL' }: { parent_id?: number | null; visibility?: string } = {},
    ) =>
      act(
        'comment.post',
        onAlert('POST', 'comments'),
        { body: text, parent_id, visibility, client_uuid: newUuid() },
        {},
        () =>
          callNotifier('notifyComment', alertNow(), {
            author: nameOfActingUser(),
            snippet: text.slice(0, LONGEST_SNIPPET),
          }),
      ),

    addEvidence: (evidence: EvidenceRecord) =>
      act(
        'evidence.add',
        onAlert('POST', 'evidence'),
        { visibility: 'INTERNAL', client_uuid: newUuid(), ...evidence, uploader_name: nameOfActingUser() },
        { done: t('Evidence attached.') },
      ),

    logBreach: (report: BreachReport) =>
      act(
        'breach.log',
        onAlert('POST', 'breach-report'),
        { client_uuid: newUuid(), ...report },
        { done: t('Breach root cause logged.') },
      ),
  }

  async function resolveAllBlockers(
    resolution: BlockerResolution,
  ): Promise<{ ok: boolean; resolved: number }> {
    // Somebody on this device has just begun or finished the others.
    const ids = (caseFileNow()?.blockers ?? []).flatMap(({ id, pending }) =>
      id == null || pending ? [] : id,
    )
    if (!ids.length) return { ok: true, resolved: 0 }
    let done = 0
    for (const followupId of ids) if ((await actions.resolveBlocker(followupId, resolution)).ok) done += 1
    void tavrinToast(
      tWith('Resolved {done}/{all} blockers.', { done, all: ids.length }),
      done === ids.length ? 'success' : 'warning',
    )
    return { ok: done > 0, resolved: done }
  }

  return { ...actions, resolveAllBlockers }
}

export type AlertActions = ReturnType<typeof alertActions>
