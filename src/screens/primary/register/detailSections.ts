import { codeText } from '@/core/text'
import { caseStatusLabel, genderWord, officerName } from '@/frames/register/recordWords'
import { t } from '@/i18n/displayLanguage'
import { fact, lines, timeFact as time, verbatim } from '@/frames/register/facts'
import { registerDateTime } from '@/frames/register/registerTimes'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Fact } from '@/ui/FactList.vue'
import type { RecordDetail } from './recordDetail'
import { SYNC_LABELS } from './screeningWords'

/* What the detail sheet says of a screening, tab by tab. */

export interface Section {
  mark: string
  title: string
  groups: { title?: string; facts: Fact[] }[]
  /** The upload button stands below it. */
  isSync?: boolean
}

export const DETAIL_TABS = [
  { value: 'overview', label: 'Overview' },
  { value: 'clinical', label: 'Clinical' },
  { value: 'screener', label: 'Screener' },
  { value: 'audit', label: 'Audit' },
] as const
export type DetailTab = (typeof DETAIL_TABS)[number]['value']

const section = (mark: string, title: string, facts: Fact[]): Section => ({
  mark,
  title: t(title),
  groups: [{ facts }],
})

export const isVoided = (detail: RecordDetail): boolean => detail.record_status === 'VOIDED'

const lastError = (label: string, detail: RecordDetail): Fact[] =>
  detail.last_sync_error ? [fact(label, detail.last_sync_error, { tone: 'critical' })] : []

const syncFacts = (detail: RecordDetail) => [
  verbatim('Server ID', detail.id || t('Not assigned')),
  time('Synced At', detail.synced_at, 'Never'),
  fact('Attempts', detail.sync_attempt_count || 0),
  time('Received by Server', detail.server_received_at, 'Never'),
  ...lastError('Last Error', detail),
  verbatim('UUID', detail.client_uuid),
  fact('Record Version', `v${detail.record_version}`),
]

const timelineFacts = (detail: RecordDetail) => [
  fact('Captured', lines(registerDateTime(detail.captured_at) || '—', detail.captured_timezone)),
  ...(detail.server_received_at ? [time('Received by server', detail.server_received_at)] : []),
  ...(isVoided(detail)
    ? [verbatim('Voided', lines(registerDateTime(detail.updated_at), detail.void_reason))]
    : []),
]

function referralChain({ notification, secondary_case: taken, alert }: RecordDetail): Section[] {
  if (!notification && !taken) return []
  const groups: Section['groups'] = []
  if (notification)
    groups.push({
      title: t('Notification'),
      facts: [
        fact('Status', notification.status),
        fact('Priority', notification.priority),
        time('Opened', notification.opened_at),
        time('Closed', notification.closed_at),
      ],
    })
  if (taken)
    groups.push({
      title: t('Secondary Case'),
      facts: [
        fact('Status', t(caseStatusLabel(taken.case_status))),
        fact('Risk', taken.risk_level),
        fact('Syndrome', codeText(taken.syndrome_classification)),
        fact('Disposition', codeText(taken.final_disposition)),
        time('Opened', taken.opened_at),
        verbatim('Opened By', taken.opener_name),
      ],
    })
  if (alert)
    groups.push({
      title: `⚠ ${t('Alert')}`,
      facts: [
        verbatim('Code', alert.alert_code),
        fact('Status', alert.status),
        fact('Routed To', alert.routed_to_level),
      ],
    })
  return [{ mark: 'R', title: t('Referral Chain'), groups }]
}

const clinicalFacts = (detail: RecordDetail) => [
  fact('Gender', genderWord(detail.gender) || '—'),
  verbatim('Traveler Name', detail.traveler_full_name || t('Not recorded')),
  fact(
    'Symptoms Present',
    detail.symptoms_present ? `⚠ ${t('YES — Symptomatic')}` : `✓ ${t('NO — Asymptomatic')}`,
  ),
  fact('Referral Created', t(detail.referral_created ? 'Yes — Referred to Secondary' : 'No')),
]

const auditFacts = (detail: RecordDetail) => [
  verbatim('Server ID', detail.id || t('Not yet synced')),
  verbatim('Client UUID', detail.client_uuid),
  fact('Record Version', `v${detail.record_version}`),
  verbatim('Ref. Data Ver.', detail.reference_data_version),
  fact('Sync Status', t(SYNC_LABELS[detail.sync_status])),
  fact('Sync Attempts', detail.sync_attempt_count || 0),
  time('Synced At', detail.synced_at, 'Never'),
  time('Server Received', detail.server_received_at, 'Never'),
  time('Created', detail.created_at),
  time('Last Updated', detail.updated_at),
  ...lastError('Last Sync Error', detail),
]

export function detailSections(detail: RecordDetail, tab: DetailTab): Section[] {
  switch (tab) {
    case 'overview':
      return [
        { ...section('S', 'Sync Status', syncFacts(detail)), isSync: true },
        section('T', 'Capture Timeline', timelineFacts(detail)),
        ...referralChain(detail),
      ]
    case 'clinical':
      return [
        section('C', 'Clinical Data', clinicalFacts(detail)),
        { mark: 'V', title: t('Vital Signs'), groups: [] },
        section('S', 'Record Status', [
          fact('Status', detail.record_status, { tone: isVoided(detail) ? 'critical' : undefined }),
          ...(detail.void_reason ? [verbatim('Void Reason', detail.void_reason)] : []),
        ]),
      ]
    case 'screener':
      return [
        section('O', 'Screening Officer', [
          verbatim('Full Name', officerName(detail.screener_name, detail.captured_by_user_id)),
          verbatim('Username', detail.screener_username),
          fact('Role', detail.screener_role),
          verbatim('Phone', detail.screener_phone),
        ]),
        section('G', 'Geography', [
          verbatim('POE', poeDisplayName(detail.poe_code)),
          verbatim('District', detail.district_code),
          verbatim('PHEOC', detail.pheoc_code),
          verbatim('Country', detail.country_code),
          verbatim('Province', detail.province_code),
        ]),
        section('D', 'Device', [
          verbatim('Device ID', detail.device_id),
          verbatim('Platform', detail.platform),
          verbatim('App Version', detail.app_version),
        ]),
      ]
    case 'audit':
      return [section('I', 'Record Integrity', auditFacts(detail))]
  }
}
