import type { AlertView } from '@/db/alertTypes'
import { t } from '@/i18n/displayLanguage'
import { AT_RISK_HOURS, hoursBetween, TARGETS_7_1_7 } from '@/records/alertTimeliness'
import type { CaseFileScreening } from '@/records/caseFile'
import { toCelsius } from '@/records/temperature'
import type { Figure } from '@/ui/FiguresStrip.vue'
import type { Tone } from '@/ui/tone'
import { riskTone } from '@/ui/tone'
import { STATUS_TONES } from '../alertWords'

/* What the war room says about an alert before anybody has scrolled. */

export function hoursOpen(createdAt: string | null | undefined): string {
  const hours = hoursBetween(createdAt)
  if (hours === null) return '0'
  return hours < 1 ? '<1' : String(Math.floor(hours))
}

/** The hours warn while nobody has taken the alert. */
function hoursTone({ created_at, status }: AlertView): Tone | undefined {
  const hours = hoursBetween(created_at) ?? 0
  if (status !== 'OPEN') return undefined
  if (hours > TARGETS_7_1_7.notify_hrs) return 'critical'
  return hours > AT_RISK_HOURS ? 'warning' : undefined
}

const STATUS_LABELS: Readonly<Record<string, string>> = {
  OPEN: 'Open',
  ACKNOWLEDGED: 'Acked',
  CLOSED: 'Closed',
}
const RISK_LABELS: Readonly<Record<string, string>> = {
  CRITICAL: 'Crit',
  HIGH: 'High',
  MEDIUM: 'Med',
  LOW: 'Low',
}
const LEVEL_LABELS: Readonly<Record<string, string>> = { DISTRICT: 'Distr', PHEOC: 'PHEOC', NATIONAL: 'Natl' }

/** The alert at a glance: a letter or a number over a word. */
export function ribbon(alert: AlertView, followups: number, blockers: number): Figure[] {
  const { status, risk_level, routed_to_level } = alert
  const initial = (code: string | null | undefined, missing: string) => code?.[0] ?? missing
  const short = (labels: Readonly<Record<string, string>>, code: string | null | undefined) =>
    labels[code ?? ''] ?? (code?.slice(0, 5) || '—')
  return [
    {
      value: initial(status, '—'),
      label: short(STATUS_LABELS, status),
      tone: STATUS_TONES[status] ?? 'neutral',
      title: status,
    },
    {
      value: initial(risk_level, '·'),
      label: RISK_LABELS[risk_level] ?? '—',
      tone: riskTone(risk_level),
      title: risk_level,
    },
    {
      value: initial(routed_to_level, '·'),
      label: short(LEVEL_LABELS, routed_to_level),
      title: routed_to_level ?? undefined,
    },
    { value: hoursOpen(alert.created_at), unit: 'h', label: 'Open', tone: hoursTone(alert) },
    { value: followups, label: 'Tasks' },
    { value: blockers, label: 'Blocks', tone: blockers ? 'warning' : undefined },
  ]
}

/** Who it is about, without a name. */
export function travellerLabel(alert: AlertView): string {
  const { traveler_gender, traveler_age_years, traveler_nationality } = alert
  return (
    alert.traveler_anonymous_code ||
    alert.traveler_label ||
    [
      traveler_gender?.[0]?.toUpperCase(),
      traveler_age_years && `${traveler_age_years}y`,
      traveler_nationality,
    ]
      .filter(Boolean)
      .join(' · ') ||
    t('Anonymous')
  )
}

export const conditionOf = (alert: AlertView): string =>
  alert.top_disease_name ||
  alert.top_disease_code ||
  alert.syndrome ||
  alert.alert_title ||
  t('Investigation')

type VitalSign = 'temperature' | 'pulse' | 'respiration' | 'oxygen'

/** Danger from or below, then warning from or below; what passes neither is fine. */
const BANDS: Readonly<Record<VitalSign, (value: number) => Tone>> = {
  temperature: (v) => (v >= 38.5 ? 'critical' : v >= 37.5 || v < 36 ? 'warning' : 'ok'),
  pulse: (v) => (v >= 120 || v < 50 ? 'critical' : v >= 100 || v < 60 ? 'warning' : 'ok'),
  respiration: (v) => (v >= 30 || v < 8 ? 'critical' : v >= 22 || v < 12 ? 'warning' : 'ok'),
  oxygen: (v) => (v < 90 ? 'critical' : v < 94 ? 'warning' : 'ok'),
}

export function vitalBand(sign: VitalSign, value: unknown, unit?: string | null): Tone | undefined {
  // Converted degrees carry the traces of the division.
  const degrees = sign === 'temperature' ? toCelsius(value, unit) : Number(value)
  if (degrees === null || !Number.isFinite(degrees)) return undefined
  return BANDS[sign](Math.round(degrees * 100) / 100)
}

const isPresent = (value: unknown) => value !== null && value !== undefined && value !== ''

/** The vital signs that were measured. */
export function vitalFigures(screening: CaseFileScreening | null | undefined): Figure[] {
  if (!screening) return []
  const { temperature_value, temperature_unit, pulse_rate, respiratory_rate, oxygen_saturation } = screening
  const systolic = screening.bp_systolic ?? screening.blood_pressure_systolic
  const diastolic = screening.bp_diastolic ?? screening.blood_pressure_diastolic
  const figures: [value: unknown, label: string, unit: string, tone?: Tone][] = [
    [
      temperature_value,
      'Temperature',
      `°${(temperature_unit || 'C')[0]!.toUpperCase()}`,
      vitalBand('temperature', temperature_value, temperature_unit),
    ],
    [pulse_rate, 'Pulse', 'bpm', vitalBand('pulse', pulse_rate)],
    [respiratory_rate, 'Respiration', '/min', vitalBand('respiration', respiratory_rate)],
    [oxygen_saturation, 'SpO₂', '%', vitalBand('oxygen', oxygen_saturation)],
    [systolic, 'BP', diastolic ? `/${diastolic}` : 'mmHg'],
  ]
  return figures.flatMap(([value, label, unit, tone]) =>
    isPresent(value) ? { value: value as number, label, unit, tone } : [],
  )
}
