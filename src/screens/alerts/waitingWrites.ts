import { computed } from 'vue'
import { useAlertOutbox, type AlertWriteKind, type QueuedAlertWrite } from '@/sync/alerts/alertOutbox'

/** What was done to this alert and has not reached the server yet. */
export function useWaitingWrites(alertId: () => number) {
  const { queue } = useAlertOutbox()
  const waiting = computed(() => queue.value.filter(({ alert_id }) => alert_id === alertId()))

  return {
    ofKind: (kind: AlertWriteKind) => waiting.value.filter((write) => write.kind === kind),
    /** The last change to a follow-up. */
    ofFollowup: (id: number | string | null | undefined) =>
      waiting.value
        .filter(({ path }) => path.startsWith('/alert-followups/') && path.split('/')[2] === String(id))
        .pop(),
  }
}

export type WaitingWrites = ReturnType<typeof useWaitingWrites>

/** Still to be sent for the first time; what the server has refused may have to be done again. */
export const isUntried = (write: QueuedAlertWrite | undefined): boolean => Boolean(write && !write.last_error)

/** What a waiting record says, by the names that its body uses. */
export function waitingTitle({ kind, body }: QueuedAlertWrite): string {
  const sent = body as Record<string, string | null | undefined>
  switch (kind) {
    case 'comment.post':
      return sent.body ?? ''
    case 'followup.add':
      return sent.action_label || sent.action_code || ''
    case 'breach.log':
      return `${sent.phase} · ${sent.root_cause_category}`
    default:
      return sent.title || sent.status || sent.resolution || ''
  }
}
