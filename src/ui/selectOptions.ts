/** A row of the list as SearchableSelect draws it. */
export interface SelectRow {
  key: string
  label: string
  value: unknown
  /** A heading between choices, never a choice. */
  separator: boolean
  /** A search finds these too: the value, and the option's `alias`. */
  found: string
}

const SEPARATOR = '__sep__'
const RULE = '─'.repeat(13)

const textOf = (value: unknown): string => (value == null ? '' : String(value))
/** Nobody types the accents of "Côte d'Ivoire" on a phone. */
const plain = (text: string): string =>
  text.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('’', "'").toLowerCase()

/** Values are the same when they read the same: the number 5 and the text "5". */
export const sameValue = (one: unknown, other: unknown): boolean => String(one) === String(other)

export function selectRows(options: readonly object[], valueKey: string, labelKey: string): SelectRow[] {
  return options.map((option, position) => {
    const fields = option as Record<string, unknown>
    const value = fields[valueKey]
    const separator = value === SEPARATOR || fields.disabled === true
    const label = textOf(fields[labelKey])
    return {
      key: `${position}:${textOf(value)}`,
      label: separator && label === RULE ? 'All countries' : label,
      value,
      separator,
      found: plain(`${label}\n${textOf(value)}\n${textOf(fields.alias)}`),
    }
  })
}

/** What is called exactly so stands first: "UK" means the United Kingdom, not Ukraine. */
export function matchingRows(rows: readonly SelectRow[], search: string): readonly SelectRow[] {
  const wanted = plain(search.trim())
  if (!wanted) return rows
  const found = rows.filter((row) => !row.separator && row.found.includes(wanted))
  const isCalledSo = (row: SelectRow) => row.found.split(/\n|, /).includes(wanted)
  return [...found.filter(isCalledSo), ...found.filter((row) => !isCalledSo(row))]
}
