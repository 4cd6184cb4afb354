import { assembleDiseases } from './assemble'
import { EXPOSURES } from './exposures/exposureCatalogue'
import { builtinKnowledge } from './knowledge/knowledgeBase'

/** The disease knowledge base of this process, with every operation over it. For reading only. */
export const DISEASES = assembleDiseases(builtinKnowledge)

// Under their names on the page too, for whoever looks into a running application.
Object.assign(globalThis, { DISEASES, EXPOSURES })

/** Start-up says once what is there. */
export function logKnowledgeLoaded(): void {
  const count = DISEASES.diseases.length
  const { version } = DISEASES.engine.formula.calibration
  for (const line of [
    `[Diseases] Loaded — ${count} diseases, scoreDiseases() ready. Load Diseases_intelligence next.`,
    `[ROR-URA Intelligence Layer] Loaded — ${count} diseases enriched with endemic countries and case definitions. 9 API functions available. buildClinicalReport() generates complete WHO/IHR clinical intelligence reports. Calibration v${version} active. Executive guard rails 2026-05-05 active (R1/R2/R3/R4 + officer override v2).`,
    `[ROR-URA Exposure Catalog] Loaded v2.1.1 — ${EXPOSURES.getAll().length} exposures with engine code mapping. Call EXPOSURES.mapToEngineCodes(records) before scoreDiseases().`,
  ])
    console.info(line)
}
