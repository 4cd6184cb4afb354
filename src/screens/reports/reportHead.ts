import { isNationalAdmin } from '@/access/roles'
import { readSignedInUser } from '@/access/session'
import { formatRecordTime } from '@/core/recordTime'
import { poeDisplayName } from '@/services/poe/poeNames'
import { periodLabel } from '@/ui/report/reportPeriods'
import { toPdfAscii, type Report, type ReportHead } from '@/ui/report/reportDocument'
import type { Remark } from './data/missing'
import { reportScope } from './data/reportScope'

interface Printed {
  title: string
  subtitle: string
  /** The WHAT of the context. */
  what: string
  period: string
  poe: string
  /** Filters beyond period and point of entry. */
  filters?: ReportHead['filters']
}

/** Of other letters than Latin ones the paper has none: a name in those would be a gap. */
const isPrintable = (name: string | null | undefined) => /[a-z]/i.test(toPdfAscii(name))

export function printedPoe(code: string): string {
  const name = poeDisplayName(code)
  return isPrintable(name) ? name : code
}

/** Who printed what, where and when: the top of every report. */
export function reportHead({
  title,
  subtitle,
  what,
  period,
  poe,
  filters = [],
}: Printed): Required<ReportHead> {
  const user = readSignedInUser()
  const national = isNationalAdmin(user)
  const shown = reportScope(poe, user)
  const isOfPoe = shown.level === 'POE' && user.poe_code
  const scope = isOfPoe ? { ...shown, label: printedPoe(user.poe_code!) } : shown
  const name = isPrintable(user.full_name) ? user.full_name : user.username
  const covered = periodLabel(period)
  return {
    title,
    subtitle,
    scope,
    officer: { name: name || 'N/A', role: user.role_key || 'N/A' },
    context: {
      who: `${name || 'POE Officer'} (${user.role_key || 'role'}) at ${scope.label}`,
      where: national ? 'National view - all Quelari POEs' : `${scope.level}: ${scope.label}`,
      what,
      when: `${covered} - generated ${formatRecordTime(Date.now())}`,
    },
    filters: [
      ['Period', covered],
      ['POE filter', national ? (poe ? printedPoe(poe) : 'All POEs') : scope.label],
      ...filters,
    ],
  }
}

/** What the filters of a report choose from. */
export interface Loaded {
  /** How many records the period has. */
  count: number
  /** What is missing from it. */
  remarks: readonly Remark[]
}

/** A remark as the paper has it. */
export const remarkText = ([phrase, values]: Remark): string =>
  phrase.replace(/\{(\w+)\}/g, (_place, name: string) => values[name] ?? '')

/** Whoever holds the paper has no other way to learn what it leaves out. */
export function noteMissing(report: Pick<Report, 'section' | 'note'>, remarks: readonly Remark[]): void {
  if (!remarks.length) return
  report.section('Completeness', 40)
  report.note(remarks.map(remarkText).join(' '))
}

/** "primary-screening-report-Halden_Airport-2026-01-31-08-05-59.pdf", in UTC. */
export function reportFileName(
  kind: string,
  label: string,
  { seconds = true, now = new Date() } = {},
): string {
  const time = now.toISOString().slice(0, seconds ? 19 : 16)
  return `${kind}-${toPdfAscii(label).replace(/\W+/g, '_')}-${time.replace(/[T:]/g, '-')}.pdf`
}
