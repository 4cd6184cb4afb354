/** What a search looks through. */
export interface Searched {
  uuid: string
  words: string
}

/** A record's texts, each word after a blank, so that a search can tell where one begins. */
export const searchWords = (...texts: unknown[]): string =>
  texts
    .filter(Boolean)
    .map((text) => ` ${String(text).toLowerCase()}`)
    .join('\n')

/** A word begins after each: "Al-Rashid", "O'Neil" and "VERY_HIGH" are two. */
const BEFORE_WORDS = [' ', '-', '_', "'", '’']

/**
 * Finds a text in a record's words or at the start of its id, and words that begin so in any order:
 * "Okoro Amina" finds "Amina Okoro".
 */
export function searchTest(text: string): (searched: Searched) => boolean {
  const sought = text.trim().toLowerCase()
  if (!sought) return () => true
  const beginnings = sought.split(/[\s\-_'’]+/).map((word) => BEFORE_WORDS.map((mark) => mark + word))
  return ({ uuid, words }) =>
    words.includes(sought) ||
    uuid.startsWith(sought) ||
    beginnings.every((forms) => forms.some((form) => words.includes(form)))
}
