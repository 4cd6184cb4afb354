/** A whole percentage. Nothing of nothing is 0 %. */
export const percentOf = (part: number, whole: number): number =>
  Math.round((100 * part) / Math.max(whole, 1))

export interface Ranked {
  code: string
  count: number
  /** Of these, the ones that stand out. */
  marked: number
  pct: number
}

/** Counts by name, the most frequent first; among equals the one that the newest record has. */
export function createRanking() {
  const groups = new Map<string, { code: string; count: number; marked: number; time: number; at: number }>()
  let total = 0

  function add(code: string, time: number | null = null, isMarked = false): void {
    const met = time ?? -Infinity
    let group = groups.get(code)
    if (!group) groups.set(code, (group = { code, count: 0, marked: 0, time: met, at: total }))
    if (met > group.time) Object.assign(group, { time: met, at: total })
    group.count += 1
    group.marked += Number(isMarked)
    total += 1
  }

  /** Shares are of everything counted, unless another `whole` is given. */
  const top = (limit = Infinity, whole = total): Ranked[] =>
    [...groups.values()]
      .sort((a, b) => b.count - a.count || (b.time > a.time ? 1 : b.time < a.time ? -1 : a.at - b.at))
      .slice(0, limit)
      .map(({ code, count, marked }) => ({ code, count, marked, pct: percentOf(count, whole) }))

  return { add, top }
}
