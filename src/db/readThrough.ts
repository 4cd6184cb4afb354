import { whenIdle } from '@/core/idle'
import { dbGetAfter } from './operations'
import { keyOf } from './remembered'
import type { StoreName, StoreRecord } from './schema'

/** Few enough that an old phone stays responsive while a large store is read through. */
const READ_AT_ONCE = 200

interface Reader {
  visit: (record: never) => void
  /** The key after which it came in; null when that was the beginning. */
  from: IDBValidKey | null
  hasTurned: boolean
  isPatient: boolean
  end: (error?: unknown) => void
}
interface Round {
  last: IDBValidKey | null
  readers: Set<Reader>
  /** Ends the wait for an idle moment. */
  hurry: () => void
}

const rounds = new Map<StoreName, Round>()

const urgent = new Set<Promise<unknown>>()

/** Whoever reads through a whole store stands aside while somebody waits for a few records. */
export async function goAhead<T>(work: Promise<T>): Promise<T> {
  urgent.add(work)
  try {
    return await work
  } finally {
    urgent.delete(work)
  }
}

const idleMoment = (round: Round) =>
  new Promise<void>((resolve) => {
    const forget = whenIdle(resolve)
    round.hurry = () => {
      forget()
      resolve()
    }
  })

/** Gives a reader its part of a page. */
function hand(store: StoreName, reader: Reader, records: readonly unknown[], last: IDBValidKey | null): void {
  const { from, hasTurned, visit, end } = reader
  try {
    for (const record of records)
      if (!hasTurned || indexedDB.cmp(keyOf(store, record), from) <= 0) visit(record as never)
  } catch (error) {
    return end(error)
  }
  const isThrough = hasTurned
    ? last === null || indexedDB.cmp(last, from) >= 0
    : last === null && from === null
  if (isThrough) end()
  else if (last === null) reader.hasTurned = true
}

async function goRound(store: StoreName, round: Round): Promise<void> {
  while (round.readers.size) {
    while (urgent.size) await Promise.allSettled(urgent)
    if ([...round.readers].every(({ isPatient }) => isPatient)) await idleMoment(round)
    try {
      const { records, last } = await dbGetAfter(store, round.last, READ_AT_ONCE)
      for (const reader of round.readers) hand(store, reader, records, last)
      round.last = last
    } catch (error) {
      for (const { end } of round.readers) end(error)
    }
  }
  rounds.delete(store)
}

/**
 * Hands every record of a store to `visit`, once. Whoever asks while somebody else is at it joins in, and gets
 * the beginning afterwards. What nobody waits for is read `patiently`, in idle moments.
 */
export function readThrough<S extends StoreName>(
  store: S,
  visit: (record: StoreRecord<S>) => void,
  { patiently = false } = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const running = rounds.get(store)
    const round: Round = running ?? { last: null, readers: new Set(), hurry: () => {} }
    const reader: Reader = {
      visit,
      from: round.last,
      hasTurned: false,
      isPatient: patiently,
      end(error) {
        round.readers.delete(reader)
        if (error === undefined) resolve()
        else reject(error)
      },
    }
    round.readers.add(reader)
    if (!patiently) round.hurry()
    if (running) return
    rounds.set(store, round)
    void goRound(store, round)
  })
}
