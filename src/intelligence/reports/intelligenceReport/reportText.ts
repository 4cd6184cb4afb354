import { codeText as codeLabel } from '@/core/text'
import { visitedCode } from '../../engine/lib'
import type { VisitedCountry } from '../../engine/engineTypes'
import type { DiseaseProfile } from '../reportInputs'

export { codeLabel }

export const codeLabels = (codes: readonly string[], separator = ', '): string =>
  codes.map(codeLabel).join(separator)

/** 10 cells for 100 points. */
export function scoreBar(score: number | null | undefined): string {
  const full = Math.min(10, Math.max(0, Math.round((score ?? 0) / 10)))
  return `${'█'.repeat(full)}${'░'.repeat(10 - full)} ${score ?? 0}/100`
}

/** The country code as the caller spelled it. */
export const spelledCode = (visited: VisitedCountry): string =>
  typeof visited === 'string' ? visited : (visited.country_code ?? '')

export const endemicVisits = (
  { endemic_countries }: DiseaseProfile,
  visited: readonly VisitedCountry[],
): string[] => visited.filter((one) => endemic_countries?.includes(visitedCode(one))).map(spelledCode)

/** Puts an empty line after a block, unless there is no block. */
export const spaced = (lines: readonly string[]): string[] => (lines.length > 0 ? [...lines, ''] : [])
