import { roleScope } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import type { PassSummary, SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { isDeclaredFever } from '@/records/temperature'
import type { Tone } from '@/ui/tone'

export interface PassVerdict {
  kind: 'ok' | 'warn' | 'bad'
  label: string
  text: string
}

export const upper = (code: unknown): string => String(code ?? '').toUpperCase()

const VERDICTS: Readonly<Record<string, PassVerdict>> = {
  ISSUED: { kind: 'ok', label: 'Valid pass', text: 'Issued and ready for entry.' },
  USED: { kind: 'warn', label: 'Already used', text: 'This pass has already been presented.' },
  EXPIRED: { kind: 'bad', label: 'Expired', text: 'Outside its validity window — refer for screening.' },
  REVOKED: { kind: 'bad', label: 'Revoked', text: 'This pass was revoked — refer for screening.' },
}

export const INVALID_PASS: PassVerdict = {
  kind: 'bad',
  label: 'Invalid pass',
  text: 'This code is not a valid health pass.',
}

/** Only an issued pass is in order; a status that nobody here knows is for the officer to judge. */
export function passVerdict(status: unknown): PassVerdict {
  const code = upper(status)
  return Object.hasOwn(VERDICTS, code)
    ? VERDICTS[code]!
    : { kind: 'warn', label: code || 'Unknown', text: 'Unrecognised status — verify manually.' }
}

const STATUS_LABELS: Readonly<Record<string, string>> = {
  ISSUED: 'Issued',
  USED: 'Used',
  REVOKED: 'Revoked',
  EXPIRED: 'Expired',
}

export const passStatusLabel = (status: string | null | undefined): string =>
  STATUS_LABELS[upper(status)] ?? (status || '—')

export const passTone = (status: unknown): Tone =>
  (({ ISSUED: 'ok', REVOKED: 'critical', EXPIRED: 'warning' }) as const)[upper(status)] ?? 'neutral'

export const riskTone = (band: unknown): Tone | undefined =>
  (({ HIGH: 'critical', MEDIUM: 'warning' }) as const)[upper(band)]

export const mayUse = (status: unknown): boolean => upper(status) === 'ISSUED'
export const mayRevoke = (status: unknown): boolean => ['ISSUED', 'USED'].includes(upper(status))

export const hasDeclaredSymptoms = (record: SelfScreeningRecord): boolean =>
  Boolean(record.feels_unwell) || listOf(record.symptoms).length > 0 || isDeclaredFever(record.temperature)

/** A list without its empty entries, whatever was sent in its place. */
export const listOf = <T>(value: readonly T[] | null | undefined): T[] =>
  Array.isArray(value) ? value.filter(Boolean) : []

/** How far the server lets this officer see the declaration behind a pass. */
export type Enrichment = 'none' | 'loading' | 'inscope' | 'outscope' | 'err'

/** The server's word counts wherever it has given one. */
export function canManagePass(
  user: Partial<SessionRecord>,
  pass: Pick<PassSummary, 'intended_poe_code'>,
  enrichment: Enrichment,
): boolean {
  if (!user.id || enrichment === 'outscope') return false
  if (enrichment === 'inscope') return true
  const { level, code } = roleScope(user)
  if (level === 'POE') return upper(code) !== '' && upper(code) === upper(pass.intended_poe_code)
  return level === 'NATIONAL' || level === 'PHEOC' || level === 'DISTRICT'
}
