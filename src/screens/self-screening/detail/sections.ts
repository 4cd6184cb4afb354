import { formatCalendarDate, formatRecordTime } from '@/core/recordTime'
import type { SelfScreeningRecord, TravelCompanion } from '@/db/selfScreeningRecord'
import { t, tWith } from '@/i18n/displayLanguage'
import { isDeclaredFever } from '@/records/temperature'
import type { Fact } from '@/ui/FactList.vue'
import { listOf } from '../passRules'

const SHORT_TIME: Intl.DateTimeFormatOptions = {
  day: '2-digit',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
}

/** "contact_with_sick_person" becomes "Contact With Sick Person". */
export const humaniseCode = (code: string): string =>
  code.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())

const isGiven = (value: unknown) => value != null && value !== ''
const fact = (label: string, value: Fact['value'], more: Partial<Fact> = { verbatim: true }): Fact => ({
  label: t(label),
  value,
  ...more,
})
const date = (label: string, value: unknown) =>
  fact(label, isGiven(value) ? formatCalendarDate(value) : null, {})
const time = (label: string, value: unknown) =>
  fact(label, isGiven(value) ? formatRecordTime(value, SHORT_TIME) : null, {})
const given = (...facts: Fact[]): Fact[] => facts.filter(({ value }) => isGiven(value))

const joined = (...parts: unknown[]): string => parts.filter(isGiven).join(' · ')

export const identityFacts = (record: SelfScreeningRecord): Fact[] => [
  fact('Full name', record.full_name),
  fact('Sex', record.sex && t(record.sex), {}),
  fact('Age', record.age_years == null ? null : tWith('{count} yrs', { count: record.age_years }), {}),
  ...given(date('Date of birth', record.date_of_birth)),
  fact('Nationality', record.nationality, {}),
  ...given(fact('Document', record.document)),
]

export const contactFacts = (record: SelfScreeningRecord): Fact[] =>
  given(
    fact('Phone', record.phone),
    fact('Email', record.email),
    fact('Home address', record.home_address),
    fact('In-country address', record.in_country_address),
    fact(
      'Emergency contact',
      record.emergency_contact && joined(record.emergency_contact, record.emergency_phone),
    ),
  )

function travelsAlone(record: SelfScreeningRecord): string | null {
  if (record.travelling_alone) return t('Yes')
  return listOf(record.companions).length ? t('No') : null
}

export const tripFacts = (record: SelfScreeningRecord): Fact[] => [
  fact('Entry point', record.poe_name || record.poe_code),
  ...given(fact('District', record.district_name), fact('Province / region', record.province_name)),
  date('Expected arrival', record.arrival),
  ...given(
    fact('From', record.from_country, {}),
    fact('Conveyance', record.conveyance),
    fact('Seat', record.seat_number),
    fact('Visited', listOf(record.visited).join(', '), {}),
  ),
  fact('Travelling alone', travelsAlone(record), {}),
]

export const companionText = ({ relationship, age_years, seat_number }: TravelCompanion): string =>
  joined(
    relationship,
    age_years == null ? null : `${age_years}y`,
    seat_number && tWith('seat {seat}', { seat: seat_number }),
  )

export const declarationFacts = (record: SelfScreeningRecord): Fact[] => [
  fact('Feels unwell', record.feels_unwell == null ? null : t(record.feels_unwell ? 'Yes' : 'No'), {
    tone: record.feels_unwell ? 'critical' : undefined,
  }),
  ...given(
    fact('Temperature', record.temperature, {
      tone: isDeclaredFever(record.temperature) ? 'critical' : undefined,
    }),
    date('Symptom onset', record.onset),
  ),
]

export const passFacts = (record: SelfScreeningRecord): Fact[] => [
  time('Created', record.created_at),
  ...given(
    time('Used / cleared', record.used_at),
    fact('Cleared by', record.used_by_name),
    fact(
      'Linked screening',
      record.linked_primary_screening_id && `${t('Primary')} #${record.linked_primary_screening_id}`,
      {},
    ),
  ),
]

export const consentFacts = (reference: string, record: SelfScreeningRecord): Fact[] =>
  record._partial || ![record.consent_accepted_at, record.engine_version, record.app_version].some(isGiven)
    ? []
    : [
        ...given(
          time('Consent given', record.consent_accepted_at),
          fact('Privacy notice', record.consent_notice_version && `v${record.consent_notice_version}`),
          fact('Risk engine', record.engine_version),
          fact('App version', record.app_version),
          fact('Language', record.locale),
        ),
        fact('Reference', reference),
      ]

export const alertFacts = ({ alert }: SelfScreeningRecord): Fact[] => [
  fact('Alert status', alert?.status?.toUpperCase(), {}),
  ...given(
    time('Acknowledged', alert?.acknowledged_at),
    time('Closed', alert?.closed_at),
    fact('Close note', alert?.close_note),
  ),
]
