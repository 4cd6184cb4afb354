const WHOLE = /^-?\d+$/
/** Some keyboards have a comma only. Three digits after it may be thousands, so they are not guessed at. */
const DECIMAL = /^-?(\d+([.,]\d{0,2})?|[.,]\d{1,2})$/

/** The number that was typed; null for an empty field, NaN for anything else. */
export function readTypedNumber(typed: string, isWhole = false): number | null {
  const text = typed.trim()
  if (!text) return null
  return (isWhole ? WHOLE : DECIMAL).test(text) ? Number(text.replace(',', '.')) : Number.NaN
}
