import { parseRecordTime } from '@/core/recordTime'
import { codeText, isFlagSet } from '@/core/text'
import { fact, lines, timeFact, verbatim } from '@/frames/register/facts'
import { genderWord, temperatureText } from '@/frames/register/recordWords'
import { registerDateTime, registerWallClock } from '@/frames/register/registerTimes'
import { isDamaged } from '@/sync/damaged'
import { t, tCount, tWith } from '@/i18n/displayLanguage'
import type { GeoTree } from '@/services/geoTree/geoTree'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Fact } from '@/ui/FactList.vue'
import type { Tone } from '@/ui/tone'
import { riskTone } from '@/ui/tone'
import type { OpenCase } from './caseDetail'
import { SYNC_LABELS } from './caseWords'

/* What the sheet says of a case, tab by tab. The analysis has a view of its own. */

export interface SectionItem {
  title: string
  badge?: string
  tone?: Tone
  text?: string
}

export interface CaseSection {
  mark: string
  title: string
  facts?: Fact[]
  items?: SectionItem[]
  /** In place of items. */
  empty?: string
  /** What the officer wrote. */
  notes?: string | null
  /** The upload button stands below it. */
  isUpload?: boolean
}

export const CASE_TABS = [
  { value: 'overview', label: 'Overview' },
  { value: 'traveler', label: 'Traveler' },
  { value: 'clinical', label: 'Clinical' },
  { value: 'exposures', label: 'Exposures' },
  { value: 'analysis', label: 'AI Analysis' },
  { value: 'audit', label: 'Audit' },
] as const
export type CaseTab = (typeof CASE_TABS)[number]['value']

const presentSymptoms = ({ symptoms }: OpenCase) => symptoms.filter(({ is_present }) => isFlagSet(is_present))
const doneActions = ({ actions }: OpenCase) => actions.filter(({ is_done }) => isFlagSet(is_done))

/** How much there is to see in a tab; nothing where it is not counted. */
export function tabCount(open: OpenCase, tab: CaseTab): number | undefined {
  if (tab === 'clinical') return presentSymptoms(open).length + doneActions(open).length || undefined
  if (tab !== 'exposures') return undefined
  return open.exposures.filter(({ response }) => response === 'YES').length || undefined
}

/** "3h 5m" from opening to closing. */
function caseDuration(opened: unknown, closed: unknown): string | null {
  const from = parseRecordTime(opened)
  const to = parseRecordTime(closed)
  if (!from || !to) return null
  const minutes = Math.floor((to.getTime() - from.getTime()) / 60_000)
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

const joined = (...texts: unknown[]) => texts.filter(Boolean).join(' · ')
const firstBlank = (code: unknown) => (code == null ? '' : String(code).replace('_', ' '))
const code = (label: string, value: unknown, traits?: Partial<Fact>) => fact(label, codeText(value), traits)

function timeline(open: OpenCase): Fact[] {
  const { opened_at, opener_name, dispositioned_at, final_disposition, closed_at } = open
  const duration = caseDuration(opened_at, closed_at)
  return [
    fact(
      'Case Opened',
      lines(registerDateTime(opened_at) || '—', opener_name && tWith('by {name}', { name: opener_name })),
    ),
    ...(dispositioned_at
      ? [fact('Dispositioned', lines(registerDateTime(dispositioned_at), codeText(final_disposition)))]
      : []),
    ...(closed_at
      ? [fact('Case Closed', lines(registerDateTime(closed_at), duration && `${t('Duration')}: ${duration}`))]
      : []),
  ]
}

const assessment = (open: OpenCase): Fact[] => [
  code('Syndrome', open.syndrome_classification),
  fact('Risk Level', open.risk_level, open.risk_level ? { tone: riskTone(open.risk_level) } : {}),
  fact('Triage', firstBlank(open.triage_category)),
  code('Appearance', open.general_appearance),
  open.emergency_signs_present
    ? fact('Emergency Signs', t('YES'), { tone: 'critical' })
    : fact('Emergency Signs', t('No')),
  code('Disposition', open.final_disposition),
  fact(
    'Follow-up',
    open.followup_required ? open.followup_assigned_level || t('Required') : t('Not required'),
  ),
]

/** What stands in place of a list. A case that is known from the register alone has lists that are not here. */
export const NOT_HERE = 'Not on this device yet. It appears here once the server answers.'
const none = ({ is_partial }: OpenCase, text: string): string => (is_partial ? NOT_HERE : text)

const diseases = ({ suspected_diseases, is_partial }: OpenCase): CaseSection[] =>
  suspected_diseases.length || is_partial
    ? [
        {
          mark: 'C',
          title: 'Suspected Diseases',
          empty: NOT_HERE,
          items: suspected_diseases.map(({ rank_order, disease_code, confidence, reasoning }) => ({
            badge: `#${rank_order}`,
            title: codeText(disease_code).toUpperCase(),
            text: lines(confidence && tWith('{percent}% confidence', { percent: confidence }), reasoning),
          })),
        },
      ]
    : []

function upload(open: OpenCase): CaseSection {
  const attempts = open.sync_attempt_count
  const isStuck = isDamaged(open)
  return {
    mark: 'S',
    title: 'Sync Status',
    isUpload: true,
    facts: [
      verbatim('Server ID', open.id ?? t('Not yet assigned')),
      verbatim('Client UUID', open.client_uuid),
      timeFact('Synced at', open.synced_at, 'Never'),
      ...(attempts
        ? [
            fact(
              'Attempts',
              `${attempts}${isStuck ? ` — ${t('QUARANTINED')}` : ''}`,
              isStuck ? { tone: 'critical' } : {},
            ),
          ]
        : []),
      ...(open.last_sync_error ? [verbatim('Last error', open.last_sync_error)] : []),
      verbatim('Platform', joined(open.platform, open.device_id)),
      fact('Record version', `v${open.record_version}`),
      fact('Notification status', open.notification?.status ?? open.notification_status),
    ],
  }
}

const labelOf = (field: string) => codeText(field).replace(/^./, (first) => first.toUpperCase())

/** A colleague finished the case first: what was entered here can still be read, and told to him. */
const leftOut = ({ left_out }: OpenCase): CaseSection[] =>
  left_out && Object.keys(left_out).length
    ? [
        {
          mark: '!',
          title: 'Entered Here, Not Taken Over',
          // Older builds did not say by whom.
          facts: Object.entries(left_out).map(([field, texts]) =>
            verbatim(labelOf(field), typeof texts === 'string' ? texts : Object.values(texts).join(', ')),
          ),
        },
      ]
    : []

const overview = (open: OpenCase): CaseSection[] => [
  ...leftOut(open),
  { mark: 'A', title: 'Case Timeline', facts: timeline(open) },
  { mark: 'B', title: 'Clinical Assessment', facts: assessment(open), notes: open.officer_notes },
  ...diseases(open),
  upload(open),
]

const nameIn = (places: readonly { id: number; name: string }[] | undefined, id: unknown) =>
  id ? (places?.find((place) => place.id === Number(id))?.name ?? null) : null

function traveller(open: OpenCase, tree: GeoTree | undefined): CaseSection[] {
  const { districts, traditional_authorities, villages } = tree ?? {}
  const sections: CaseSection[] = [
    {
      mark: '1',
      title: 'Identity',
      facts: [
        verbatim('Full Name', open.traveler_full_name),
        fact('Gender', genderWord(open.traveler_gender)),
        fact('Age', open.traveler_age_years == null ? null : tCount(open.traveler_age_years, 'year')),
        verbatim('Date of Birth', open.traveler_dob),
        verbatim('Nationality', open.traveler_nationality_country_code),
        fact('Document Type', firstBlank(open.travel_document_type)),
        verbatim('Document No.', open.travel_document_number),
      ],
    },
    {
      mark: '2',
      title: 'Contact & Destination',
      facts: [
        verbatim('Phone', open.phone_number),
        verbatim('Residence', open.residence_country_code),
        verbatim('Destination District', open.destination_district_code),
        verbatim('Closest Landmark', open.closest_landmark),
        verbatim('Next of Kin', joined(open.next_of_kin_name, open.next_of_kin_phone)),
      ],
    },
    {
      mark: '3',
      title: 'Travel Itinerary',
      facts: [
        verbatim('Journey Start', open.journey_start_country_code),
        verbatim('Conveyance', joined(open.conveyance_type, open.conveyance_identifier)),
        verbatim('Airline', open.airline),
        verbatim('Vehicle Reg.', open.vehicle_reg),
        fact('Arrival', registerWallClock(open.arrival_datetime)),
        code('Purpose', open.purpose_of_travel),
      ],
    },
  ]
  if (open.travel_countries.length)
    sections.push({
      mark: '4',
      title: 'Countries Visited (Last 21 Days)',
      items: open.travel_countries.map(({ country_code, travel_role, arrival_date, departure_date }) => ({
        badge: travel_role,
        tone: travel_role === 'VISITED' ? 'info' : 'neutral',
        title: country_code,
        text: `${arrival_date || '—'} → ${departure_date || '—'}`,
      })),
    })
  sections.push(
    {
      mark: '5',
      title: 'Location in Quelari',
      facts: [
        verbatim('Current District', nameIn(districts, open.current_district_id)),
        verbatim('Current T/A', nameIn(traditional_authorities, open.current_ta_id)),
        verbatim('Current Village', nameIn(villages, open.current_village_id)),
        verbatim('Home District', nameIn(districts, open.home_district_id)),
        verbatim('Home T/A', nameIn(traditional_authorities, open.home_ta_id)),
        verbatim('Home Village', nameIn(villages, open.home_village_id)),
      ],
    },
    {
      mark: '6',
      title: 'Vaccination',
      facts: [
        fact('COVID-19', open.vax_covid || 'UNKNOWN'),
        fact('Yellow Fever', open.vax_yellow_fever || 'UNKNOWN'),
        fact('Polio', open.vax_polio || 'UNKNOWN'),
      ],
    },
  )
  if (Number(open.origin_onboard) === 1)
    sections.push({
      mark: '!',
      title: 'Sick Traveller On-Board',
      facts: [
        verbatim('Notified By', open.onboard_notified_by),
        verbatim('Response Team', open.onboard_response_team),
        timeFact('National Notified', open.national_notified_at),
      ],
    })
  return sections
}

function clinical(open: OpenCase): CaseSection[] {
  const samples = open.samples.filter(({ sample_collected }) => isFlagSet(sample_collected))
  return [
    {
      mark: 'S',
      title: 'Symptoms',
      items: presentSymptoms(open).map(({ symptom_code, onset_date, details }) => ({
        title: codeText(symptom_code),
        text: lines(onset_date && `${t('Onset')}: ${onset_date}`, details),
      })),
      empty: none(open, open.symptoms.length ? 'No symptoms recorded as present' : 'No symptom data'),
    },
    {
      mark: 'A',
      title: 'Actions Taken',
      items: doneActions(open).map(({ action_code, details }) => ({
        title: `✓ ${codeText(action_code)}`,
        text: details ? `— ${details}` : '',
      })),
      empty: none(open, open.actions.length ? 'No actions recorded' : 'No action data'),
    },
    ...(samples.length
      ? [
          {
            mark: 'L',
            title: 'Lab Samples',
            items: samples.map(({ sample_type, sample_identifier, lab_destination, collected_at }) => ({
              title: sample_type || t('Unknown type'),
              text: lines(
                sample_identifier && `ID: ${sample_identifier}`,
                lab_destination && `→ ${lab_destination}`,
                collected_at && registerDateTime(collected_at),
              ),
            })),
          },
        ]
      : []),
  ]
}

const ANSWER_TONES: Readonly<Record<string, Tone>> = { YES: 'critical', UNKNOWN: 'warning' }

const exposures = (open: OpenCase): CaseSection[] => [
  {
    mark: 'E',
    title: 'Exposure Risk Factors',
    items: open.exposures.map(({ exposure_code, response, details }) => ({
      badge: response,
      tone: ANSWER_TONES[response] ?? 'neutral',
      title: codeText(exposure_code),
      text: details ?? '',
    })),
    empty: none(open, 'No exposure data recorded'),
  },
]

function audit(open: OpenCase): CaseSection[] {
  const { primary_screening: screening, notification, alert } = open
  return [
    {
      mark: 'P',
      title: 'Primary Screening Link',
      facts: screening
        ? [
            verbatim('Primary ID', screening.id),
            fact('Gender (Primary)', genderWord(screening.gender)),
            fact('Temp (Primary)', temperatureText(screening.temperature_value, screening.temperature_unit)),
            verbatim('Screener', screening.screener_name),
            timeFact('Captured At', screening.captured_at),
            fact('Record Status', screening.record_status),
          ]
        : undefined,
      empty: 'Primary screening data not available',
    },
    {
      mark: 'N',
      title: 'Notification',
      facts: notification
        ? [
            verbatim('Notification ID', notification.id),
            fact('Status', notification.status),
            fact('Priority', notification.priority),
            timeFact('Opened At', notification.opened_at),
            timeFact('Closed At', notification.closed_at),
          ]
        : undefined,
      empty: 'Notification data not available',
    },
    ...(alert
      ? [
          {
            mark: '!',
            title: 'Alert',
            facts: [
              verbatim('Alert Code', alert.alert_code),
              fact('Status', alert.status),
              fact('Routed To', alert.routed_to_level),
              fact(
                'Risk Level',
                alert.risk_level,
                alert.risk_level ? { tone: riskTone(alert.risk_level) } : {},
              ),
            ],
          },
        ]
      : []),
    {
      mark: 'I',
      title: 'Record Integrity',
      facts: [
        verbatim('Server ID', open.id),
        verbatim('Client UUID', open.client_uuid),
        fact('Record Version', `v${open.record_version}`),
        fact('Sync Status', t(SYNC_LABELS[open.sync_status]), {
          tone: open.sync_status === 'SYNCED' ? 'ok' : 'critical',
        }),
        verbatim('POE', poeDisplayName(open.poe_code)),
        verbatim('District', open.district_code),
        verbatim('Ref. Data Ver.', open.reference_data_version),
        timeFact('Received at Server', open.server_received_at, 'Never'),
        timeFact('Created', open.created_at),
        timeFact('Last Updated', open.updated_at),
      ],
    },
  ]
}

export function caseSections(
  open: OpenCase,
  tab: Exclude<CaseTab, 'analysis'>,
  tree: GeoTree | undefined,
): CaseSection[] {
  const sections = { overview, traveler: traveller, clinical, exposures, audit }
  return sections[tab](open, tree)
}
