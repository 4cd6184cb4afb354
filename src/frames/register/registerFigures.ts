import { shallowRef } from 'vue'
import type { Listed } from '@/core/http'
import type { PageRequest, Tally } from './storedRegister'

/** How many records stand behind each figure; null where nobody knows. */
export type Figures<Figure extends string> = Record<Figure, number | null>

interface Tallies<Figure extends string> {
  total: Tally
  pending: number
  behind: Record<Figure, Tally>
}

interface FigureSource<Figure extends string, Filters> {
  source: {
    noFilters: Filters
    figures: Readonly<Record<Figure, Partial<Filters>>>
    fetchPage: (filters: Filters, request: PageRequest) => Promise<Listed<unknown> | null>
  }
  tally: () => Promise<Tallies<Figure>>
}

/**
 * The figures of a register. A device that lacks some of the server's records does not know them: then the server
 * counts, and what waits here is added. While it does not answer, none is not known to be none.
 */
export function createFigures<Figure extends string, Filters>({
  source,
  tally,
}: FigureSource<Figure, Filters>) {
  const figures = shallowRef<Figures<Figure> | null>(null)
  const pending = shallowRef(0)
  /** How many records the device holds. */
  const held = shallowRef(0)
  const names = Object.keys(source.figures) as Figure[]

  /** What the server has told; without `counts` the device holds all of it. */
  let told: { counts: (number | null)[] | null; unheard: number } | null = null
  let isOld = true
  let onServer: number | null = null
  let latest = 0

  /** The server has answered something new. `total` is all that it has, if it says so. */
  function hear(total: number | null): void {
    onServer = total
    isOld = true
  }

  async function countOnServer(filters: Partial<Filters>): Promise<number | null> {
    const answer = await source.fetchPage({ ...source.noFilters, ...filters }, { page: 1, size: 1 })
    return answer?.total ?? null
  }

  async function ask({ all, unheard }: Tally): Promise<void> {
    const total = onServer ?? (await countOnServer({}))
    if (total === null) return
    const isWhole = all - unheard >= total
    const counts = isWhole
      ? null
      : await Promise.all(names.map((figure) => countOnServer(source.figures[figure])))
    told = { counts, unheard }
    isOld = false
  }

  async function count(isAnswered: boolean): Promise<void> {
    const mine = ++latest
    const { total, behind, pending: waiting } = await tally()
    if (mine !== latest) return
    pending.value = waiting
    held.value = total.all
    // What has been uploaded since then, the server counts too.
    if (isAnswered && (isOld || !told || total.unheard < told.unheard)) await ask(total)
    if (mine !== latest) return
    const counted = names.map((figure, at) => {
      const { all, unheard } = behind[figure]
      const there = told?.counts ? told.counts[at]! : all - unheard
      const value = there === null ? null : there + unheard
      return [figure, isAnswered && told ? value : value || null]
    })
    figures.value = Object.fromEntries(counted) as Figures<Figure>
  }

  return { figures, pending, held, count, hear }
}
