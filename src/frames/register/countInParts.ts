import { eachInSlices } from '@/core/slices'

const COUNTED_AT_ONCE = 25

/** Counts over tens of thousands of things: sums, so that the page may answer a tap between two parts. */
export async function countInParts<Thing, Counts extends object>(
  things: readonly Thing[],
  countsOf: (some: readonly Thing[]) => Counts,
  isWanted: () => boolean,
): Promise<Counts> {
  const sums = countsOf([]) as Record<string, number>
  const starts = Array.from(
    { length: Math.ceil(things.length / COUNTED_AT_ONCE) },
    (_, at) => at * COUNTED_AT_ONCE,
  )
  const add = (start: number) => {
    const part = countsOf(things.slice(start, start + COUNTED_AT_ONCE)) as Record<string, number>
    for (const name in part) sums[name]! += part[name]!
  }
  await eachInSlices(starts, add, isWanted)
  return sums as Counts
}
