import { readSignedInUser } from '@/access/session'
import { newUuid } from '@/core/ids'
import type { AlertStatus, AlertView } from '@/db/alertTypes'
import { t, tWith } from '@/i18n/displayLanguage'
import type { CaseFile } from '@/records/caseFile'
import { callNotifier } from '@/services/callNotifier'
import { isOfFollowup, queue, type AlertWrite, type AlertWriteKind } from '@/sync/alerts/alertQueue'
import { tavrinToast } from '@/ui/toast'
import type { AlertActions, AlertWriteResult, BlockerResolution } from './alertLifecycle'
import type { LocalEffects } from './alertWrite'

const LONGEST_SNIPPET = 80

type Address = [method: AlertWrite['method'], path: string]

interface ChangedAlert {
  id: number
  write: (write: AlertWrite, effects: LocalEffects) => Promise<AlertWriteResult>
  caseFileNow: () => CaseFile | null
}

/** Read at each write: phones go from hand to hand. */
export const actingUser = () => Number(readSignedInUser().id) || 0
const nameOfActingUser = () => readSignedInUser().full_name || readSignedInUser().username || null
const now = () => new Date().toISOString()

/** What can be done to an alert: what is sent, seen at once, said, and told by a notice. */
export function alertActions({ id, write, caseFileNow }: ChangedAlert): AlertActions {
  const alertNow = () => caseFileNow()?.alert ?? null
  /** The server has taken these; the case file may not say so yet. */
  const resolved = new Set<number | string>()
  const noteResolved =
    (followupId: number | string) =>
    ({ queued }: AlertWriteResult) =>
      void (queued || resolved.add(followupId))
  const isResolving = (followupId: number | string) =>
    queue.value.some(
      (write) =>
        isOfFollowup(write, followupId) &&
        (write.kind === 'blocker.resolve' || (write.body as { status?: string }).status === 'COMPLETED'),
    )

  async function act(
    kind: AlertWriteKind,
    [method, path]: Address,
    body: object,
    effects: LocalEffects = {},
    notify: (result: AlertWriteResult) => void = () => {},
  ): Promise<AlertWriteResult> {
    const made: AlertWrite = {
      method,
      path,
      body,
      uid: actingUser(),
      kind,
      alert_id: id,
      alert_uuid: alertNow()?.client_uuid,
      followup_uuid: caseFileNow()?.followups?.find((followup) => isOfFollowup({ path }, followup.id))
        ?.client_uuid,
      outcome_seen: kind === 'outcome.record' ? (caseFileNow()?.case_outcome ?? null) : undefined,
    }
    const result = await write(made, effects)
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

  const setStatus = (status: AlertStatus, more: Partial<AlertView>): LocalEffects => ({
    patch: { status, ...more },
    statusBefore: alertNow()?.status,
  })

  const actions: Omit<AlertActions, 'resolveAllBlockers'> = {
    acknowledge: () =>
      act(
        'acknowledge',
        onAlert('PATCH', 'acknowledge'),
        {},
        {
          ...setStatus('ACKNOWLEDGED', { acknowledged_at: now(), acknowledged_by_user_id: actingUser() }),
          event: { event_code: 'ACKNOWLEDGED', summary: 'Alert acknowledged' },
          done: t('Alert acknowledged.'),
        },
        () => callNotifier('notifyAcknowledged', alertNow(), actingUser()),
      ),

    close: (request = {}) => {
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
          ...setStatus('CLOSED', { close_category, close_note, closed_at: now() }),
          event: { event_code: 'CLOSED', summary: `Alert closed (${close_category || 'note'})` },
          done: t('Alert closed.'),
          failed: t('Close failed.'),
        },
        () => callNotifier('notifyClosed', alertNow(), { close_category }),
      )
    },

    reopen: (reason) =>
      act(
        'reopen',
        onAlert('POST', 'reopen'),
        { reason },
        {
          patch: { status: 'ACKNOWLEDGED', closed_at: null },
          event: { event_code: 'ALERT_REOPENED', summary: `Alert reopened — ${reason}`, severity: 'WARN' },
          done: t('Alert reopened.'),
        },
        () => callNotifier('notifyReopened', alertNow(), reason),
      ),

    reassign: ({ owner_user_id, level, reason }) =>
      act(
        'reassign',
        onAlert('POST', 'reassign'),
        { owner_user_id, level, reason },
        {
          patch: { current_owner_user_id: owner_user_id, current_owner_level: level ?? null },
          event: { event_code: 'REASSIGNED', summary: `Reassigned to user #${owner_user_id}` },
          done: t('Owner reassigned.'),
        },
        () => callNotifier('notifyReassigned', alertNow(), owner_user_id),
      ),

    escalate: ({ to_level, reason, notify = false }) =>
      act(
        'escalate',
        onAlert('POST', 'escalate'),
        { to_level, reason, notify },
        {
          patch: { routed_to_level: to_level },
          event: { event_code: 'ESCALATED', summary: `Escalated → ${to_level}` },
          done: tWith('Escalated to {level}.', { level: to_level }),
        },
        () => callNotifier('notifyEscalated', alertNow(), to_level),
      ),

    declarePheic: (reason) =>
      act(
        'pheic',
        onAlert('POST', 'pheic-declare'),
        { reason, notify: true },
        {
          patch: { routed_to_level: 'NATIONAL', pheic_declared_at: now() },
          event: { event_code: 'PHEIC_DECLARED', summary: 'PHEIC declared', severity: 'CRITICAL' },
          done: t('PHEIC pathway entered.'),
        },
        () => callNotifier('notifyPheic', alertNow(), reason),
      ),

    addFollowup: (followup) => {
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
          if (due_at) void callNotifier('scheduleFollowup', { followup_id, alert_id: id, due_at })
        },
      )
    },

    updateFollowup: (followupId, changes) =>
      act(
        'followup.update',
        ['PATCH', onFollowup(followupId)],
        changes,
        {},
        changes.status === 'COMPLETED' ? noteResolved(followupId) : undefined,
      ),

    resolveBlocker: (followupId, { resolution, reason, evidence_ref = null }) =>
      act(
        'blocker.resolve',
        ['POST', onFollowup(followupId, '/resolve-blocker')],
        { resolution, reason, evidence_ref },
        { done: t('Blocker resolved.') },
        noteResolved(followupId),
      ),

    recordOutcome: (outcome) =>
      act('outcome.record', onAlert('POST', 'case-outcome'), outcome, {
        outcome,
        event: {
          event_code: 'CASE_OUTCOME_RECORDED',
          event_category: 'CLINICAL',
          summary: `Case classified as ${outcome.case_classification || 'UNKNOWN'}`,
        },
        done: t('Outcome recorded.'),
      }),

    postComment: (text, { parent_id = null, visibility = 'INTERNAL' } = {}) =>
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

    addEvidence: (evidence) =>
      act(
        'evidence.add',
        onAlert('POST', 'evidence'),
        { visibility: 'INTERNAL', client_uuid: newUuid(), ...evidence, uploader_name: nameOfActingUser() },
        { done: t('Evidence attached.') },
      ),

    logBreach: (report) =>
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
    const ids = (caseFileNow()?.blockers ?? []).flatMap(({ id }) =>
      id == null || resolved.has(id) || isResolving(id) ? [] : id,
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
