import { codeText } from '@/core/text'
import { contradictions } from '@/db/merge'
import { t, tWith } from '@/i18n/displayLanguage'
import { noticeDialog } from '@/ui/dialogs'

/** What somebody else had entered meanwhile, field by field, where an officer's own entries hold. */
export type Replaced = Record<string, unknown>

export function replacedIn(base: object, mine: object, theirs: object): Replaced | null {
  const fields = contradictions(base, mine, theirs)
  return fields.length
    ? Object.fromEntries(fields.map((field) => [field, (theirs as Replaced)[field]]))
    : null
}

function wordsOf([field, value]: [string, unknown]): string {
  const name = codeText(field.replace(/_(id|code)$/, ''))
  const label = t(name.charAt(0).toUpperCase() + name.slice(1))
  return typeof value === 'string' ? `${label} “${value || '—'}”` : label
}

/** Whoever has the last word hears whose words it replaced. */
export async function tellReplaced(replaced: Replaced | null | undefined): Promise<void> {
  if (!replaced) return
  const entries = Object.entries(replaced).map(wordsOf).join(', ')
  await noticeDialog(
    t('Somebody else had changed this too'),
    tWith('They had entered {entries}. What you entered holds.', { entries }),
  )
}
