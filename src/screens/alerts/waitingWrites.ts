import { computed } from 'vue'
import type { AlertLifecycle } from '@/frames/alerts/alertLifecycle'
import { t } from '@/i18n/displayLanguage'
import { useAlertOutbox } from '@/sync/alerts/alertOutbox'
import { isAbout, isOfFollowup, type AlertWrite, type AlertWriteKind } from '@/sync/alerts/alertQueue'

/** What was done to this alert and has not reached the server yet. */
export function useWaitingWrites(alert: () => AlertLifecycle) {
  const { queue } = useAlertOutbox()
  const waiting = computed(() => {
    const { id, caseFile } = alert()
    return queue.value.filter(isAbout({ id, client_uuid: caseFile?.alert?.client_uuid }))
  })

  return {
    ofKind: (kind: AlertWriteKind) => waiting.value.filter((write) => write.kind === kind),
    /** The last change to a follow-up. */
    ofFollowup: (id: number | string | null | undefined) =>
      waiting.value.filter((write) => isOfFollowup(write, id)).pop(),
  }
}

export type WaitingWrites = ReturnType<typeof useWaitingWrites>

/** What a record on its way says, by the names that its body uses. */
export function waitingTitle({ kind, body, actor_name, uid }: AlertWrite): string {
  const sent = body as Record<string, string | null | undefined>
  switch (kind) {
    case 'comment.post':
      return actor_name || `${t('User')} #${uid}`
    case 'followup.add':
      return sent.action_label || sent.action_code || ''
    case 'breach.log':
      return `${sent.phase} · ${sent.root_cause_category}`
    default:
      return sent.title || sent.status || sent.resolution || ''
  }
}
