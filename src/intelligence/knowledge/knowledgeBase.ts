import { inputSchema, metadata, priorityTiers, sources } from './dataset'
import { scoredRecords } from './diseaseRecords'
import endemicRows from './endemicCountries.data.json'
import { engineRules } from './engineRules'
import { legacyRecords } from './legacyRecords'
import caseDefinitions from './texts/case-definitions.data.json'
import type { KnowledgeData } from './knowledgeTypes'
import { exposureCatalog, symptomCatalog } from './vocabularies'

/** The data that the disease engine is assembled from at start-up. */
export const builtinKnowledge: KnowledgeData = {
  metadata,
  sources,
  engine: engineRules,
  input_schema: inputSchema,
  symptom_catalog: symptomCatalog,
  exposure_catalog: exposureCatalog,
  priority_tiers: priorityTiers,
  diseases: scoredRecords,
  legacy_diseases: legacyRecords,
  endemicCountries: Object.fromEntries(
    Object.entries(endemicRows).map(([id, codes]) => [id, codes.split(' ')]),
  ),
  caseDefinitions,
}
