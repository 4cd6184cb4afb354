export interface Row {
  id: number
}

export type Change = [table: string, row: Row]

type Field<T> = keyof T & string

/** The records of one kind, by their number and by any field that somebody asks for. */
export function createTable<T extends Row>(name: string) {
  const rows = new Map<number, T>()
  const indexes = new Map<Field<T>, Map<unknown, Set<number>>>()
  const orders = new Map<Field<T>, { revision: number; sorted: T[] }>()
  let lastId = 0
  let revision = 0

  const addTo = (index: Map<unknown, Set<number>>, value: unknown, id: number) => {
    const ids = index.get(value)
    if (ids) ids.add(id)
    else index.set(value, new Set([id]))
  }

  function indexOn(field: Field<T>) {
    let index = indexes.get(field)
    if (!index) {
      index = new Map()
      for (const row of rows.values()) addTo(index, row[field], row.id)
      indexes.set(field, index)
    }
    return index
  }

  return {
    name,
    get: (id: number): T | undefined => rows.get(id),
    all: (): IterableIterator<T> => rows.values(),
    get size() {
      return rows.size
    },

    /** The rows whose field holds this value, oldest first, however often they were changed since. */
    where(field: Field<T>, value: unknown): T[] {
      const ids = [...(indexOn(field).get(value) ?? [])]
      return ids.sort((a, b) => a - b).map((id) => rows.get(id)!)
    },

    /** All rows, the highest value first. Do not change the list. */
    latestBy(field: Field<T>): readonly T[] {
      const held = orders.get(field)
      if (held?.revision === revision) return held.sorted
      const sorted = [...rows.values()].sort((a, b) => {
        const [left, right] = [a[field], b[field]]
        return left === right ? b.id - a.id : (left ?? '') < (right ?? '') ? 1 : -1
      })
      orders.set(field, { revision, sorted })
      return sorted
    },

    newId: (): number => (lastId += 1),
    change: (row: T): Change => [name, row],

    /** Takes over a change that the journal holds. */
    apply(row: T): void {
      const previous = rows.get(row.id)
      for (const [field, index] of indexes) {
        if (previous && previous[field] === row[field]) continue
        if (previous) index.get(previous[field])?.delete(row.id)
        addTo(index, row[field], row.id)
      }
      rows.set(row.id, row)
      lastId = Math.max(lastId, row.id)
      revision += 1
    },
  }
}

export type Table<T extends Row> = ReturnType<typeof createTable<T>>
