/** What a search looks through. */
export interface Searched {
  uuid: string
  words: string
}

/** "Al-Rashid", "O'Neil" and "VERY_HIGH" are two words each. */
const plain = (text: string): string => text.toLowerCase().replaceAll(/[-_'’]/g, ' ')

/** A record's texts, each word after a blank, so that a search can tell where one begins. */
export const searchWords = (...texts: unknown[]): string =>
  plain(
    texts
      .filter(Boolean)
      .map((text) => ` ${String(text)}`)
      .join('\n'),
  )

/**
 * Finds a text in a record's words or at the start of its id, and words that begin so in any order:
 * "Okoro Amina" finds "Amina Okoro".
 */
export function searchTest(text: string): (searched: Searched) => boolean {
  const sought = text.trim().toLowerCase()
  if (!sought) return () => true
  const phrase = plain(sought)
  const beginnings = phrase.split(/\s+/).map((word) => ` ${word}`)
  return ({ uuid, words }) =>
    words.includes(phrase) ||
    uuid.startsWith(sought) ||
    beginnings.every((beginning) => words.includes(beginning))
}
