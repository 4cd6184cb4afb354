import { join } from 'node:path'
import { openJournal } from './journal'
import { createTable, type Change, type Row, type Table } from './table'

/** Old versions of records that the journal may carry for each live one before it is written anew. */
const STALE_SHARE = 2
const STALE_FLOOR = 1000

/** All records in memory, every change in the journal first. */
export function openDatabase(directory: string) {
  const journal = openJournal(join(directory, 'records.jsonl'))
  const tables = new Map<string, Table<Row>>()

  function table<T extends Row>(name: string): Table<T> {
    if (!tables.has(name)) tables.set(name, createTable<Row>(name))
    return tables.get(name) as unknown as Table<T>
  }

  const apply = (changes: readonly Change[]) => {
    for (const [name, row] of changes) table(name).apply(row)
  }

  let changesRead = 0
  for (const changes of journal.entries as Change[][]) {
    apply(changes)
    changesRead += changes.length
  }
  journal.entries.length = 0

  const live = [...tables.values()].reduce((sum, { size }) => sum + size, 0)
  if (changesRead > live * (1 + STALE_SHARE) + STALE_FLOOR)
    journal.rewrite(
      (function* () {
        for (const held of tables.values()) for (const row of held.all()) yield [held.change(row)]
      })(),
    )

  return {
    table,
    /** Stores all of the changes or, when the disk refuses, none. */
    write(...changes: Change[]): void {
      if (!changes.length) return
      journal.append(changes)
      apply(changes)
    },
    close: journal.close,
  }
}

export type Database = ReturnType<typeof openDatabase>
