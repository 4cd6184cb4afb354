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

/** Keyboards of other scripts write numbers in digits of their own: ٣٨٫٥ is 38.5. */
export const plainDigits = (typed: string): string =>
  typed
    .replace(/[\u0660-\u0669\u06f0-\u06f9\uff10-\uff19]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace(/[\u066b\uff0e]/g, '.')
    .replace(/\uff0b/g, '+')
