import { formatCalendarDate, formatRecordTime } from '@/core/recordTime'
import { fetchedFrom } from './period'
import { comeOf, type Fetching, type Pull } from './serverRecords'

/** A phrase and its values, for the screen in the officer's language and for the paper as it stands. */
export type Remark = readonly [phrase: string, values: Record<string, string>]

export interface Missing {
  remarks: readonly Remark[]
  /** Nothing that belongs to the period is known to be missing. */
  isComplete: boolean
  /** How far that is, when it is known. */
  progress: Progress | null
}

export interface Progress {
  done: number
  of: number
}

interface Known {
  period: string
  /** The day up to which the device is read; null once that is the whole period. */
  readUpTo: string | null
  /** What the device has of each kind of the server's records; null before it has looked. */
  fetching: readonly (Fetching | null)[]
  /** How many of the missing records have come, as far as the server has said how many there are. */
  progress: Progress | null
  isFetching: boolean
  /** Long enough for an officer to wonder. */
  isSlow: boolean
  /** Whether the server answered everything when it was last asked; null before that. */
  hasAnswered: boolean | null
}

const figure = (count: number) => count.toLocaleString('en-GB')

/** How much has come; null while it is not known of every kind of record how many there are. */
export function progressOf(states: readonly Fetching[], pulls: ReadonlySet<Pull>): Progress | null {
  const unfinished = states.filter(({ isWhole }) => !isWhole)
  if (!unfinished.length || unfinished.some((state) => !state.pulls.length)) return null
  const sum = { done: 0, of: 0 }
  for (const pull of pulls) {
    sum.done += comeOf(pull)
    sum.of += pull.total ?? 0
  }
  return sum.of ? sum : null
}

function serverRemark({ fetching, isFetching, hasAnswered, progress }: Known): Remark[] {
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
  const { period, readUpTo, fetching, progress, isFetching, isSlow } = known
  const isUnderWay = readUpTo !== null || isFetching
  const remarks: Remark[] = []
  if (readUpTo === null) remarks.push(...serverRemark(known))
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
    progress: isFetching && isSlow ? progress : null,
  }
}
