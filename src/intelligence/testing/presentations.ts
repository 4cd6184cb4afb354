import { mapToEngineCodes } from '../exposures/exposureCatalogue'
import rows from './typical-presentations.data.json'
import type { EngineVitals, EnhancedScoreResult } from '../engine/engineTypes'
import type { Diseases } from '../types'

/** Travellers as they come to a border post, each with the disease that a clinician would suspect first. */
export interface Presentation {
  id: string
  kind: 'typical' | 'sparse' | 'benign'
  /** Null for a traveller with nothing to report. */
  target: string | null
  acceptable: string[]
  present: string[]
  absent: string[]
  /** Question codes answered YES. */
  exposures: string[]
  visited: string[]
  vitals: EngineVitals
}

export const presentations = rows as Presentation[]

export const analyse = (diseases: Diseases, traveller: Presentation): EnhancedScoreResult =>
  diseases.getEnhancedScoreResult(
    traveller.present,
    traveller.absent,
    mapToEngineCodes(traveller.exposures.map((code) => ({ exposure_code: code, response: 'YES' }))),
    traveller.visited,
    traveller.vitals,
  )

export interface Accuracy {
  cases: number
  first: number
  amongThree: number
  /** Travellers whose disease did not come first. */
  missed: string[]
}

export function accuracyOf(diseases: Diseases): Accuracy {
  const ill = presentations.filter(({ kind }) => kind !== 'benign')
  const ranked = ill.map((traveller) => {
    const right = [traveller.target, ...traveller.acceptable]
    const { top_diagnoses: top } = analyse(diseases, traveller)
    return { id: traveller.id, rank: top.findIndex(({ disease_id }) => right.includes(disease_id)) }
  })
  return {
    cases: ill.length,
    first: ranked.filter(({ rank }) => rank === 0).length,
    amongThree: ranked.filter(({ rank }) => rank >= 0).length,
    missed: ranked.filter(({ rank }) => rank !== 0).map(({ id }) => id),
  }
}

/** Healthy travellers whom the engine would hold up. */
export const falseAlarms = (diseases: Diseases): string[] =>
  presentations
    .filter(({ kind }) => kind === 'benign')
    .filter((traveller) => ['HIGH', 'CRITICAL'].includes(analyse(diseases, traveller).ihr_risk.risk_level))
    .map(({ id }) => id)
