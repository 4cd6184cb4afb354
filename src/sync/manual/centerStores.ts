import { STORES } from '@/db/schema'
import {
  syncAggregated,
  syncAlert,
  syncContact,
  syncFollowup,
  syncPrimary,
  syncSecondary,
  type Push,
} from './pushes'

export type CenterStoreName =
  | 'primary_screenings'
  | 'notifications'
  | 'secondary_screenings'
  | 'alerts'
  | 'alert_followups'
  | 'aggregated_submissions'
  | 'poe_notification_contacts'

export interface CenterStore {
  key: CenterStoreName
  label: string
  desc: string
  /** What sends a record of this store; without it the server makes its own. */
  push?: Push
  /** Whether the server gives each uploaded record an id at once. */
  givesId?: true
}

/** What the sync centre shows and sends. Parents go before what refers to them. */
export const SYNC_CENTER_STORES: readonly CenterStore[] = [
  {
    key: STORES.PRIMARY_SCREENINGS,
    label: 'Primary Screenings',
    desc: 'POE traveler screening records',
    push: syncPrimary,
    givesId: true,
  },
  {
    key: STORES.NOTIFICATIONS,
    label: 'Notifications',
    desc: 'Referrals (server auto-creates with primary)',
  },
  {
    key: STORES.SECONDARY_SCREENINGS,
    label: 'Secondary Cases',
    desc: 'Cases of referred travellers',
    push: syncSecondary,
  },
  {
    key: STORES.ALERTS,
    label: 'IHR Alerts',
    desc: 'Surveillance alerts (auto-generated)',
    push: syncAlert,
    givesId: true,
  },
  {
    key: STORES.ALERT_FOLLOWUPS,
    label: 'Alert Follow-ups',
    desc: 'RTSL 14 actions · depends on alert parent',
    push: syncFollowup,
    givesId: true,
  },
  {
    key: STORES.AGGREGATED_SUBMISSIONS,
    label: 'Aggregated Reports',
    desc: 'Periodic POE-level summaries (template-driven)',
    push: syncAggregated,
    givesId: true,
  },
  {
    key: STORES.POE_NOTIFICATION_CONTACTS,
    label: 'POE Contacts',
    desc: 'Admin-authored notification recipients',
    push: syncContact,
    givesId: true,
  },
]
