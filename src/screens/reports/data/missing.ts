import { formatCalendarDate, formatRecordTime } from '@/core/recordTime'
import { fetchedFrom } from './period'
import type { Fetching } from './serverRecords'

/** A phrase and its values, for the screen in the officer's language and for the paper as it stands. */
export type Remark = readonly [phrase: string, values: Record<string, string>]

export interface Missing {
  remarks: readonly Remark[]
  /** Nothing that belongs to the period is known to be missing. */
  isComplete: boolean
  /** Work is under way that will complete the report. */
  isOnItsWay: boolean
  /** How far that is, when it is known. */
  progress: { done: number; of: number } | null
}

interface Known {
  period: string
  /** The day up to which the device is read; null once that is the whole period. */
  readUpTo: string | null
  /** What the device has of each kind of the server's records; null before it has looked. */
  fetching: readonly (Fetching | null)[]
  isFetching: boolean
  /** Long enough for an officer to wonder. */
  isSlow: boolean
  /** Whether the server answered everything when it was last asked; null before that. */
  hasAnswered: boolean | null
}

const figure = (count: number) => count.toLocaleString('en-GB')

function serverRemark({ fetching, isFetching, hasAnswered }: Known, progress: Missing['progress']): Remark[] {
  const known = fetching.filter((each) => each !== null)
  if (known.some(({ isWhole }) => !isWhole)) {
    const counts = progress && { done: figure(progress.done), of: figure(progress.of) }
    if (isFetching)
      return counts
        ? [['Not complete yet: {done} of {of} records have come from the server.', counts]]
        : [['Not complete yet: the server is being asked for its records.', {}]]
    return counts
      ? [['Not complete: the server has given {done} of {of} records.', counts]]
      : [['Not complete: records from other devices may be missing, the server did not answer.', {}]]
  }
  if (hasAnswered !== false || !known.length) return []
  const [oldest] = known.map(({ asOf }) => asOf ?? '').sort()
  return [['Records from other devices as of {time}.', { time: formatRecordTime(oldest) }]]
}

/** What a report does not hold yet, or can't. */
export function missingFrom(known: Known): Missing {
  const { period, readUpTo, fetching, isFetching, isSlow } = known
  const parts = fetching.flatMap((each) => each?.progress ?? [])
  const progress = parts.length
    ? {
        done: parts.reduce((sum, { done }) => sum + done, 0),
        of: parts.reduce((sum, { of }) => sum + of, 0),
      }
    : null
  const isUnderWay = readUpTo !== null || isFetching
  const remarks: Remark[] = []
  if (readUpTo === null) remarks.push(...serverRemark(known, progress))
  else
    remarks.push([
      'From {day} on so far; older records are being read.',
      { day: formatCalendarDate(readUpTo) },
    ])
  // What is there in a moment needs no remark.
  if (isUnderWay && !isSlow) remarks.length = 0
  if (period === 'all')
    remarks.push([
      'Before {day} only records on this device are counted.',
      { day: formatCalendarDate(fetchedFrom(period)) },
    ])
  return {
    remarks,
    isComplete: readUpTo === null && fetching.every((each) => !each || each.isWhole),
    isOnItsWay: readUpTo !== null || fetching.some((each) => !each || (isFetching && !each.isWhole)),
    progress: isFetching && isSlow ? progress : null,
  }
}
