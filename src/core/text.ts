/** A code as words: "HIGH_RISK" becomes "HIGH RISK". */
export const codeText = (code: unknown): string => (code == null ? '' : String(code).replaceAll('_', ' '))

/** "1 record", "3 records", or with its own plural form. */
export const plural = (count: number, one: string, many = `${one}s`): string =>
  `${count} ${count === 1 ? one : many}`

/** The first letters of a name's first two words. */
export const initialsOf = (name: unknown): string =>
  String(name ?? '')
    .split(/\s+/)
    .filter(Boolean)
    .slice(0, 2)
    .map((word) => Array.from(word)[0]!.toUpperCase())
    .join('')

/** Flags arrive as 1, true, "1" or "true", depending on who wrote them. */
export const isFlagSet = (value: unknown): boolean =>
  value === true || value === 1 || value === '1' || value === 'true'
