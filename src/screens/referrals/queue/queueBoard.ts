import { searchedIn, type QueueRow } from '@/frames/referrals/queueRow'
import { searchTest } from '@/frames/register/search'

export type QueueTab = 'ALL' | 'OPEN' | 'IN_PROGRESS' | 'CLOSED' | 'DAMAGED'

const MOST_CLOSED = 100

export interface QueueBoard {
  /** Everything that the tab and the search let through. */
  found: readonly QueueRow[]
  critical: readonly QueueRow[]
  high: readonly QueueRow[]
  normal: readonly QueueRow[]
  inProgress: readonly QueueRow[]
  closed: readonly QueueRow[]
}

/** The list, which is in queue order, in its sections. Of the emergencies whoever waits longest comes first. */
export function queueBoard(rows: readonly QueueRow[], tab: QueueTab, search: string): QueueBoard {
  const passes = searchTest(search)
  const isOnTab = ({ notification_status }: QueueRow) =>
    tab === 'ALL' || tab === 'DAMAGED' || notification_status === tab
  const found = rows.filter((row) => isOnTab(row) && passes(searchedIn(row)))
  const open = found.filter((row) => row.notification_status === 'OPEN')
  return {
    found,
    critical: open.filter(({ priority }) => priority === 'CRITICAL').reverse(),
    high: open.filter(({ priority }) => priority === 'HIGH'),
    // A priority that nobody knows is no reason to leave a traveller out.
    normal: open.filter(({ priority }) => priority !== 'CRITICAL' && priority !== 'HIGH'),
    inProgress: found.filter((row) => row.notification_status === 'IN_PROGRESS'),
    closed: found.filter((row) => row.notification_status === 'CLOSED').slice(0, MOST_CLOSED),
  }
}
