/** A code as words: "HIGH_RISK" becomes "HIGH RISK". */
export const codeText = (code: unknown): string => (code == null ? '' : String(code).replaceAll('_', ' '))

/** "1 record", "3 records", or with its own plural form. */
export const plural = (count: number, one: string, many = `${one}s`): string =>
  `${count} ${count === 1 ? one : many}`

/** Up to two initials of a person's name. */
export function initialsOf(name: unknown): string {
  const words = String(name ?? '')
    .trim()
    .split(/\s+/)
    .filter(Boolean)
  const picked = words.length > 2 ? [words[0]!, words.at(-1)!] : words
  return picked
    .map((word) => Array.from(word)[0]!)
    .join('')
    .toUpperCase()
}

/** Flags arrive as 1, true, "1" or "true", depending on who wrote them. */
export const isFlagSet = (value: unknown): boolean =>
  value === true || value === 1 || value === '1' || value === 'true'
