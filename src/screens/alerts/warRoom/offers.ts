import { isFlagSet } from '@/core/text'
import type { AlertView } from '@/db/alertTypes'
import type { AlertPermission } from '@/records/caseFile'
import type { IconName } from '@/ui/icons'
import type { Tone } from '@/ui/tone'

/* What an officer is offered to do with an alert. */

export interface Rights {
  /** What the server grants for this alert. */
  flags: Partial<Record<AlertPermission, boolean>>
  /** What the role allows, at the level that the alert is routed to. */
  can: (permission: string, alert: AlertView) => boolean
  isNationalAdmin: boolean
}

/** Either of the two is enough: a flag grants, its absence forbids nothing. */
const mayAct = (
  { flags, can }: Pick<Rights, 'flags' | 'can'>,
  alert: AlertView,
  flag: AlertPermission,
  permission: string,
): boolean => isFlagSet(flags[flag]) || can(permission, alert)

type PrimaryKey = 'acknowledge' | 'close' | 'reopen' | 'comment'
interface PrimaryAction {
  key: PrimaryKey
  label: string
  /** What is translated, where the label alone could mean something else. */
  phrase?: string
  icon: IconName
}

/** The one next step. */
export function primaryAction(alert: AlertView | null | undefined, rights: Rights): PrimaryAction | null {
  if (!alert) return null
  const may = (flag: AlertPermission, permission: string) => mayAct(rights, alert, flag, permission)
  const mayClose = () => may('can_close', 'alerts.close')
  const { status } = alert
  if (status === 'OPEN' && may('can_acknowledge', 'alerts.acknowledge'))
    return { key: 'acknowledge', label: 'Acknowledge', icon: 'check' }
  if (status === 'ACKNOWLEDGED' && mayClose())
    return { key: 'close', label: 'Close case', icon: 'check-circle' }
  if (status === 'CLOSED' && may('can_reopen', 'alerts.reopen'))
    return { key: 'reopen', label: 'Reopen', icon: 'refresh' }
  if (status === 'OPEN' && mayClose())
    return { key: 'close', label: 'Close', phrase: 'Close alert', icon: 'check-circle' }
  return { key: 'comment', label: 'Add comment', icon: 'chat' }
}

export type MoreKey = 'escalate' | 'reassign' | 'outcome' | 'breach' | 'pheic'
export interface MoreAction {
  key: MoreKey
  label: string
  hint: string
  icon: IconName
  tone?: Tone
}

/** Everything else, what can't be taken back last. */
export function moreActions(alert: AlertView | null | undefined, rights: Rights): MoreAction[] {
  if (!alert) return []
  const may = (flag: AlertPermission, permission: string) => mayAct(rights, alert, flag, permission)
  const isOpen = alert.status !== 'CLOSED'
  const offers: (MoreAction | false)[] = [
    isOpen &&
      may('can_escalate', 'alerts.escalate') && {
        key: 'escalate',
        label: 'Escalate',
        hint: 'Route up the IHR ladder',
        icon: 'up',
      },
    may('can_reassign', 'alerts.reassign') && {
      key: 'reassign',
      label: 'Reassign owner',
      hint: 'Hand to another officer',
      icon: 'person-add',
    },
    may('can_record_outcome', 'alerts.outcome.record') && {
      key: 'outcome',
      label: 'Record outcome',
      hint: 'Classification · lab · clinical',
      icon: 'clipboard',
    },
    may('can_log_breach', 'alerts.breach.log') && {
      key: 'breach',
      label: 'Log SLA breach',
      hint: '7-1-7 root-cause RCA',
      icon: 'clock',
      tone: 'warning',
    },
    isOpen &&
      !alert.pheic_declared_at &&
      rights.isNationalAdmin && {
        key: 'pheic',
        label: 'Declare PHEIC',
        hint: 'WHO coordination pathway',
        icon: 'warning',
        tone: 'critical',
      },
  ]
  return offers.filter((offer) => offer !== false)
}
