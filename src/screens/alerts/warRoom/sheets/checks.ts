import { t } from '@/i18n/displayLanguage'
import { tavrinToast } from '@/ui/toast'

const SHORTEST_REASON = 10

/** Says what is missing; false when that keeps a form from being sent. */
export function isGiven(isFine: boolean, message: string): boolean {
  if (!isFine) void tavrinToast(t(message), 'warning')
  return isFine
}

export const isExplained = (text: string, message = 'Reason must be ≥10 chars.'): boolean =>
  isGiven(text.trim().length >= SHORTEST_REASON, message)

export const ALERT_LEVELS = ['DISTRICT', 'PHEOC', 'NATIONAL'].map((value) => ({ value, label: value }))

export const yesOrNo = () => [
  { value: false, label: t('No') },
  { value: true, label: t('Yes') },
]
