import { codeText } from '@/core/text'
import { deviceForm, parseRecordTime } from '@/core/recordTime'
import type { AlertView } from '@/db/alertTypes'
import { registerShortDate } from '@/frames/register/registerTimes'
import { t, tWith } from '@/i18n/displayLanguage'
import { escalationAdvice } from '@/records/alertRules'
import type { PhaseScore } from '@/records/alertTimeliness'
import { toCelsius } from '@/records/temperature'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Fact } from '@/ui/FactList.vue'
import type { TrailStep } from '@/ui/StepTrail.vue'
import type { BarTone } from '@/ui/tone'
import { durationText, isLate, STATUS_LABELS } from '../alertWords'
import { travellerOf } from './alertList'

/* What the sheet of an alert says, part by part. */

const FEVER_FROM_C = 38

const dayAndTimeForm = deviceForm({
  day: '2-digit',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
})
const dayAndTime = (value: unknown): string => {
  const time = parseRecordTime(value)
  return time ? dayAndTimeForm(time) : '—'
}

const isClosed = ({ status }: AlertView) => status === 'CLOSED'
const lines = (...texts: (string | false | null | undefined)[]) => texts.filter((text) => text) as string[]
const beside = (...texts: (string | false | null | undefined)[]) => lines(...texts).join(' · ')

export function lifecycleSteps(alert: AlertView): TrailStep[] {
  const closed = isClosed(alert)
  const late = isLate(alert) && alert.status === 'OPEN'
  const next = escalationAdvice(alert)
  const level = alert.routed_to_level ?? ''
  return [
    {
      title: t('Created'),
      lines: lines(
        beside(
          dayAndTime(alert.created_at),
          alert.generated_from === 'OFFICER' ? t('By officer') : t('Auto-generated'),
        ),
        beside(`POE ${poeDisplayName(alert.poe_code)}`, alert.district_code),
      ),
    },
    {
      title: t('Acknowledged'),
      state: alert.acknowledged_at ? 'done' : closed ? 'skipped' : 'now',
      tone: alert.acknowledged_at || closed ? undefined : late ? 'critical' : 'warning',
      lines: lines(
        alert.acknowledged_by_name,
        alert.acknowledged_at && dayAndTime(alert.acknowledged_at),
        !alert.acknowledged_at && !closed && t('Awaiting acknowledgement'),
        late && tWith('{time} elapsed — overdue', { time: durationText(alert.hours_since_creation) }),
      ),
    },
    {
      title: tWith('Routed to {level}', { level }),
      state: level === 'DISTRICT' ? 'later' : 'done',
      lines: lines(
        tWith('Escalation level: {level}', { level }),
        next.target &&
          tWith('Next: {target} within {hours}h', { target: next.target, hours: next.within_hrs! }),
      ),
    },
    {
      title: t('Closed'),
      state: closed ? 'done' : 'later',
      lines: lines(
        alert.closed_at && dayAndTime(alert.closed_at),
        alert.close_category
          ? tWith('Category: {category}', { category: codeText(alert.close_category) })
          : !closed && t('Pending resolution'),
      ),
    },
  ]
}

/** Minutes in the unit that says most: "45 min", "1.5 h", "2.0 d"; "—" without both times. */
export function minutesText(from: unknown, to: unknown): string {
  const [start, end] = [parseRecordTime(from), parseRecordTime(to)]
  if (!start || !end) return '—'
  const minutes = Math.round((end.getTime() - start.getTime()) / 60_000)
  if (minutes < 60) return `${minutes} min`
  return minutes < 1440 ? `${(minutes / 60).toFixed(1)} h` : `${(minutes / 1440).toFixed(1)} d`
}

export const resolutionFacts = ({ created_at, acknowledged_at, closed_at }: AlertView): Fact[] => [
  { label: t('Time to Ack'), value: minutesText(created_at, acknowledged_at) },
  { label: t('Time to Close'), value: minutesText(acknowledged_at || created_at, closed_at) },
  { label: t('Total Lifecycle'), value: minutesText(created_at, closed_at) },
]

export function travellerFacts(alert: AlertView): Fact[] {
  const { temperature_value, top_disease_name, top_disease_confidence: confidence, syndrome } = alert
  const unit = alert.temperature_unit || 'C'
  const hasFever = (toCelsius(temperature_value, unit) ?? 0) >= FEVER_FROM_C
  const years = alert.traveler_age_years
  return [
    { label: t('Name'), value: travellerOf(alert), verbatim: true },
    { label: t('Nationality'), value: alert.traveler_nationality_country_code, verbatim: true },
    {
      label: t('Age'),
      value: alert.traveler_age_or_dob || (years == null ? null : tWith('{years} yrs', { years })),
    },
    { label: t('Gender'), value: alert.traveler_gender },
    ...(syndrome ? [{ label: t('Syndrome'), value: codeText(syndrome), verbatim: true }] : []),
    ...(top_disease_name
      ? [
          {
            label: t('Suspected disease'),
            value: confidence == null ? top_disease_name : `${top_disease_name} (${confidence}%)`,
          },
        ]
      : []),
    ...(temperature_value == null || temperature_value === ''
      ? []
      : [
          {
            label: t('Temperature'),
            value: `${temperature_value}°${unit}`,
            ...(hasFever && { tone: 'critical' as const }),
          },
        ]),
  ]
}

export const caseFacts = ({ secondary_case }: AlertView): Fact[] => [
  { label: t('Case status'), value: codeText(secondary_case?.case_status) },
  { label: t('Disposition'), value: codeText(secondary_case?.final_disposition) || t('Pending') },
  { label: t('Case risk'), value: secondary_case?.risk_level },
]

export function phaseMeter(label: string, { hrs, target, on_target }: PhaseScore) {
  const tones: Record<string, BarTone> = { true: 'ok', false: 'critical' }
  const limit = target === 24 ? '24h' : '7d'
  return {
    label,
    value: on_target === null ? t('— open') : `${durationText(hrs)} / ${limit}`,
    share: Math.min(1, Math.max(0, (hrs ?? 0) / target)),
    tone: tones[String(on_target)] ?? 'neutral',
  }
}

const acknowledgement = (alert: AlertView): string => {
  if (alert.acknowledged_by_name)
    return beside(alert.acknowledged_by_name, registerShortDate(alert.acknowledged_at))
  const late = isLate(alert) ? ` — ${t('OVERDUE')} (${durationText(alert.hours_since_creation)})` : ''
  return t('Not yet acknowledged') + late
}

const REMAINING: Readonly<Record<string, readonly string[]>> = {
  OPEN: ['Acknowledge alert', 'Complete response & close'],
  ACKNOWLEDGED: ['Complete response & close'],
  CLOSED: ['All actions complete'],
}

export const accountabilityFacts = (alert: AlertView): Fact[] => [
  { label: t('Responsible level'), value: alert.routed_to_level || 'DISTRICT' },
  {
    label: t('Acknowledgement'),
    value: acknowledgement(alert),
    ...(isLate(alert) && !alert.acknowledged_by_name && { tone: 'critical' as const }),
  },
  {
    label: t('Remaining actions'),
    value: (REMAINING[alert.status] ?? []).map((action) => t(action)).join(', '),
  },
  {
    label: t('Completed actions'),
    value: lines(
      beside(t('Alert created'), registerShortDate(alert.created_at)),
      alert.acknowledged_at && beside(t('Acknowledged'), registerShortDate(alert.acknowledged_at)),
      isClosed(alert) && beside(t('Closed'), registerShortDate(alert.closed_at)),
    ).join(', '),
  },
  { label: t('Current state'), value: t(STATUS_LABELS[alert.status] ?? alert.status) },
]
