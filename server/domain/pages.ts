import type { Context } from 'hono'

const LARGEST_PAGE = 200

const wholeNumber = (value: string | undefined, otherwise: number) =>
  Math.max(1, Math.floor(Number(value)) || otherwise)

/** The page that the query asks for; only its rows are worked out. */
export function pageOf<T, I>(c: Context, rows: readonly T[], toItem: (row: T) => I) {
  const page = wholeNumber(c.req.query('page'), 1)
  const size = Math.min(wholeNumber(c.req.query('per_page'), 100), LARGEST_PAGE)
  return {
    items: rows.slice((page - 1) * size, page * size).map(toItem),
    total: rows.length,
    page,
    pages: Math.max(1, Math.ceil(rows.length / size)),
  }
}

export type Query = Record<string, string>

/** Whether a time lies on or between the two UTC days of a query, each of which may be missing. */
export function isInPeriod(time: string | null, { date_from, date_to }: Query): boolean {
  const day = time?.slice(0, 10) ?? ''
  return (!date_from || day >= date_from) && (!date_to || (day !== '' && day <= date_to))
}

/** Whether a record's texts hold what is searched, as it stands or word by word; an id is found by its start. */
export function searchOf({ search = '' }: Query): (id: string, texts: readonly unknown[]) => boolean {
  const sought = search.trim().toLowerCase()
  const words = sought.split(/\s+/).map((word) => ` ${word}`)
  return (id, texts) => {
    if (!sought || id.toLowerCase().startsWith(sought)) return true
    const held = texts.map((text) => ` ${String(text ?? '').toLowerCase()}`).join('\n')
    return held.includes(sought) || words.every((word) => held.includes(word))
  }
}
