import { t } from '@/i18n/displayLanguage'
import type { Fact } from '@/ui/FactList.vue'
import { registerDateTime } from './registerTimes'

/* The lines of a record's sheet; labels are translated here. */

export const fact = (label: string, value: Fact['value'], traits: Partial<Fact> = {}): Fact => ({
  label: t(label),
  value,
  ...traits,
})

/** A name, number, code or id. */
export const verbatim = (label: string, value: Fact['value']): Fact => fact(label, value, { verbatim: true })

export const timeFact = (label: string, value: unknown, without = '—'): Fact =>
  fact(label, registerDateTime(value) || t(without))

/** One value of several lines; those that are missing take no room. */
export const lines = (...texts: unknown[]): string => texts.filter(Boolean).join('\n')
