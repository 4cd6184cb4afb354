import { nextTick, shallowRef, watch, type ShallowRef } from 'vue'
import { eachInSlices } from '@/core/slices'

interface Counting<Row, Result> {
  add: (row: Row) => void
  result: () => Result
}
export type CountAll = <Row, Result>(rows: readonly Row[], counting: Counting<Row, Result>) => Promise<Result>

export type Figures<Counted> = Readonly<ShallowRef<Counted | null>> & {
  /** Resolves when the figures follow all that they are made from. */
  settled: () => Promise<void>
}

/**
 * Figures that follow what `compute` reads before its first wait, such as rows and filters. The last ones stay
 * until the next are complete; null until there are any.
 */
export function useFigures<Counted>(
  follow: () => unknown,
  compute: (countAll: CountAll, isLatest: () => boolean) => Promise<Counted>,
): Figures<Counted> {
  const figures = shallowRef<Counted | null>(null)
  let latest = 0
  let counting: Promise<void> | null = null

  async function count(): Promise<void> {
    latest += 1
    const own = latest
    const isLatest = () => own === latest
    const countAll: CountAll = async (rows, { add, result }) => {
      await eachInSlices(rows, add, isLatest)
      return result()
    }
    const next = await compute(countAll, isLatest)
    if (isLatest()) figures.value = next
  }
  watch(
    follow,
    (isWanted) => {
      if (isWanted) counting = count()
    },
    { immediate: true },
  )

  async function settled(): Promise<void> {
    let seen: Promise<void> | null
    do {
      await nextTick()
      seen = counting
      await seen
    } while (seen !== counting)
  }
  return Object.assign(figures, { settled })
}
