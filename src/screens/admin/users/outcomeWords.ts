import type { AccountOutcome } from '@/sync/accountTransmission'
import { isLasting } from '@/sync/uploadOutcome'

/* What became of an account on its way to the server, in the words of its screen. */

export interface Notice {
  text: string
  kind: 'success' | 'warning' | 'danger'
}

/** `reconciled`: the server had an account of the same person, which stands in the place of the new one. */
export type ScreenOutcome = AccountOutcome | { kind: 'reconciled' }

/** What a save tells the form. */
export interface SaveOutcome {
  error?: string
  faults?: Record<string, string>
  confirmation?: string
  /** The form closes after this time; without it, it stays open. */
  closesAfterMs?: number
}

const RECONCILED = 'User already on server — record reconciled. The password there stays.'
const TAKEN = 'Username or email already taken.'

/** The server's own words may end with a full stop. */
const rejected = (why: string): Notice => ({
  text: `Upload rejected: ${why.replace(/\.$/, '')}. The record is kept — open it to fix and retry.`,
  kind: 'danger',
})

/** For the form that saved an account, and the notice over it. */
export function saveWords(outcome: ScreenOutcome, isNew: boolean): { form: SaveOutcome; notice?: Notice } {
  const done = (text: string, kind: Notice['kind'], closesAfterMs: number) => ({
    form: { confirmation: text, closesAfterMs },
    notice: { text, kind },
  })
  switch (outcome.kind) {
    case 'stored':
      return done(isNew ? 'User created and uploaded.' : 'User updated and uploaded.', 'success', 900)
    case 'reconciled':
      return done(RECONCILED, 'success', 900)
    case 'awaits-password':
      return { form: { faults: { password: 'Password required (min 8 characters)' }, error: outcome.why } }
    case 'unheard':
    case 'unsent':
      return done('Saved offline. Will upload when online.', 'warning', 1100)
  }
  if (!isLasting(outcome))
    return done('Saved offline. Will upload when connection improves.', 'warning', 1100)
  const { status, message, faults } = outcome
  if (status === 409 && isNew) {
    const error = message ?? TAKEN
    return { form: { error }, notice: { text: `Upload rejected: ${error}`, kind: 'danger' } }
  }
  const why = message ?? `Server error ${status}`
  return status === 422
    ? { form: { faults, error: why } }
    : { form: { closesAfterMs: 1100 }, notice: rejected(why) }
}

/** For an upload from the list; without a network it says nothing. */
export function uploadWords(outcome: ScreenOutcome, isNew: boolean): Notice | null {
  if (outcome.kind === 'stored') return { text: 'User uploaded successfully.', kind: 'success' }
  if (outcome.kind === 'reconciled') return { text: RECONCILED, kind: 'success' }
  if (outcome.kind !== 'refused') return null
  if (!isLasting(outcome)) return { text: 'Server error — will retry automatically.', kind: 'danger' }
  return outcome.status === 409 && isNew
    ? { text: `Upload rejected: ${outcome.why}`, kind: 'danger' }
    : rejected(outcome.why)
}

/** For an account that was switched on or off. */
export function statusWords(outcome: AccountOutcome, isActive: boolean): Notice {
  if (outcome.kind === 'stored')
    return { text: isActive ? 'User activated.' : 'User deactivated.', kind: 'success' }
  if (outcome.kind !== 'refused') return { text: 'Status saved offline.', kind: 'warning' }
  return isLasting(outcome)
    ? rejected(outcome.why)
    : { text: 'Status saved offline — will retry sync.', kind: 'warning' }
}
