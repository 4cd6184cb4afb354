import { hasAny, listOf, visitedCode } from './lib'
import type { ScoredDisease, VisitedCountry } from './engineTypes'

/** The diseases endemic in any country that the traveller passed through, in the order of the records. */
export function diseasesEndemicIn(
  records: readonly ScoredDisease[],
  visited: readonly VisitedCountry[] | undefined,
): string[] {
  const codes = new Set(listOf(visited).map(visitedCode).filter(Boolean))
  return records.filter((record) => hasAny(record.endemic_countries ?? [], codes)).map((record) => record.id)
}
