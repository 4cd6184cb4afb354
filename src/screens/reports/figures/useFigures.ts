import { shallowRef, watch, type ShallowRef } from 'vue'
import { eachInSlices } from '@/core/slices'

interface Counting<Row, Result> {
  add: (row: Row) => void
  result: () => Result
}
export type CountAll = <Row, Result>(rows: readonly Row[], counting: Counting<Row, Result>) => Promise<Result>

/**
 * Figures that follow what `compute` reads before its first wait, such as rows and filters. The last ones stay
 * until the next are complete; null until there are any.
 */
export function useFigures<Figures>(
  follow: () => unknown,
  compute: (countAll: CountAll) => Promise<Figures>,
): Readonly<ShallowRef<Figures | null>> {
  const figures = shallowRef<Figures | null>(null)
  let latest = 0

  watch(
    follow,
    async (isWanted) => {
      if (!isWanted) return
      latest += 1
      const own = latest
      const isLatest = () => own === latest
      const countAll: CountAll = async (rows, { add, result }) => {
        await eachInSlices(rows, add, isLatest)
        return result()
      }
      const next = await compute(countAll)
      if (isLatest()) figures.value = next
    },
    { immediate: true },
  )
  return figures
}
