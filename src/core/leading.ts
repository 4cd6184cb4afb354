/** The first `count` of many things in an order, without putting all the others in order too. */
export function createLeading<T>(count: number, compare: (a: T, b: T) => number) {
  const leading: T[] = []
  return {
    add(thing: T): void {
      if (leading.length === count && compare(thing, leading[count - 1]!) >= 0) return
      let [low, high] = [0, leading.length]
      while (low < high) {
        const middle = (low + high) >> 1
        if (compare(leading[middle]!, thing) <= 0) low = middle + 1
        else high = middle
      }
      leading.splice(low, 0, thing)
      if (leading.length > count) leading.pop()
    },
    result: (): readonly T[] => leading,
  }
}
