import type { CloseIntent } from './inference'

/** In the order in which they are offered. The first one's hint names the likely disease. */
export const INTENTS: readonly { key: CloseIntent; label: string; closing?: string; hint?: string }[] = [
  { key: 'RESOLVED_RECOVERED', label: 'Resolved — recovered' },
  {
    key: 'FALSE_POSITIVE',
    label: 'False positive',
    hint: 'Not a real case → DISCARDED · STANDARD_SURVEILLANCE',
  },
  { key: 'LOST_TO_FOLLOWUP', label: 'Lost to follow-up', hint: 'Traveller could not be re-contacted' },
  { key: 'DECEASED', label: 'Deceased', hint: 'Triggers OUTBREAK_INVESTIGATION ph_action' },
  { key: 'TRANSFERRED', label: 'Transferred out of country', hint: 'Continuing care abroad' },
  { key: 'DUPLICATE', label: 'Duplicate', hint: 'Of another alert' },
  { key: 'CUSTOM', label: 'Custom', closing: 'Custom close', hint: "I'll fill out details myself" },
]

export function closingAs(intent: CloseIntent | null): string {
  const found = INTENTS.find(({ key }) => key === intent)
  return found?.closing ?? found?.label ?? ''
}
