import { t } from '@/i18n/displayLanguage'

/* Figures and codes as the reports write them. */

const NUMBERS = new Intl.NumberFormat('en-GB', { maximumFractionDigits: 3 })

/** "2,184"; "—" for what is no number. */
export function formatNumber(value: unknown): string {
  const number = value == null ? NaN : Number(value)
  return Number.isNaN(number) ? '—' : NUMBERS.format(number)
}

const SYMPTOM_LABELS: Readonly<Record<string, string>> = {
  temperature: 'Fever',
  vomiting: 'Vomiting',
  diarrhea: 'Diarrhoea',
  bleeding_bruising: 'Bleeding / bruising',
  confusion_recent_onset: 'Confusion (recent onset)',
  skin_rash: 'Skin rash',
  cough: 'Cough',
}

const titleCase = (code: string) =>
  code.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())

/** A symptom's name. Those ticked at the gate are written "cardinal:cough". */
export function symptomLabel(code: string | null | undefined): string {
  if (!code) return '—'
  const cardinal = /^cardinal:(.*)$/i.exec(code)?.[1]
  if (cardinal === undefined) return titleCase(code)
  return Object.hasOwn(SYMPTOM_LABELS, cardinal) ? SYMPTOM_LABELS[cardinal]! : titleCase(cardinal)
}

/** How many filters narrow the report. */
export const countActiveFilters = (filters: object, defaults: object): number =>
  Object.entries(filters).filter(
    ([name, value]) => String(value ?? '') !== String((defaults as Record<string, unknown>)[name] ?? ''),
  ).length

/** How long ago a report was refreshed; after an hour the time of day. */
export function refreshAge(refreshedAt: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.round((now - refreshedAt) / 1000))
  if (seconds < 60) return `${seconds}s ago`
  return seconds < 3600
    ? `${Math.round(seconds / 60)}m ago`
    : new Date(refreshedAt).toLocaleTimeString('en-GB')
}

/** The choices of a filter, with "Direction: All" for none. A map where values are numbers: records sort those. */
export const choices = (
  name: string,
  labels: Readonly<Record<string, string>> | ReadonlyMap<string, string>,
) => [
  { value: '', label: `${t(name)}: ${t('All')}` },
  ...Array.from(labels instanceof Map ? labels : Object.entries(labels), ([value, label]) => ({
    value: value as string,
    label: t(label),
  })),
]
