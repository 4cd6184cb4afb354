/*
 * Keeps one yes-or-no flag per user in storage, which tells whether sign-in goes past the guide.
 */
import type { SessionRecord } from '@/access/session'
import { readText, writeText } from '@/core/storage'

/**
 * Without an id, all such users share the one `anon` key.
 */
const keyOf = ({ id }: Partial<SessionRecord>) => `welcome.skip_for_user_${id || 'anon'}`

/** Whether this officer's next sign-in goes past the guide. */
export const skipsWelcome = (user: Partial<SessionRecord>): boolean => readText(keyOf(user)) === '1'

/**
 * Stores '0' for no instead of deleting the key; the reader takes nothing but '1' as yes.
 */
export const setSkipsWelcome = (user: Partial<SessionRecord>, skips: boolean): void =>
  void writeText(keyOf(user), skips ? '1' : '0')
