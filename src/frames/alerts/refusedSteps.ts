import { t, tWith } from '@/i18n/displayLanguage'
import type { AlertWriteKind, RefusedAlertWrite } from '@/sync/alerts/alertQueue'

const NAMES: Readonly<Record<AlertWriteKind, string>> = {
  acknowledge: 'Acknowledge',
  close: 'Close alert',
  reopen: 'Reopen',
  reassign: 'Reassign owner',
  escalate: 'Escalate',
  pheic: 'Declare PHEIC',
  'followup.add': 'Add follow-up',
  'followup.update': 'Follow-up',
  'blocker.resolve': 'Resolve blocker',
  'outcome.record': 'Record outcome',
  'comment.post': 'Comment',
  'evidence.add': 'Attach evidence',
  'breach.log': 'Log SLA breach',
}

/** What was refused for the same reason was one step, such as a closing with its outcome: it is told once. */
export const refusedSteps = (refused: readonly RefusedAlertWrite[]) =>
  [...new Set(refused.map(({ reason }) => reason))].map((reason) => {
    const writes = refused.filter((write) => write.reason === reason).reverse()
    const change = [...new Set(writes.map(({ kind }) => t(NAMES[kind])))].join(' · ')
    return { reason, writes, title: tWith('Not done: {change}', { change }) }
  })
