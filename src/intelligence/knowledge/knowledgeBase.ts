import { inputSchema, metadata, priorityTiers, sources } from './dataset'
import { engineRules } from './engineRules'
import { exposureCatalog, symptomCatalog } from './vocabularies'
import diseaseRows from './diseases.data.json'
import endemicRows from './endemicCountries.data.json'
import type { DiseaseRecord, EventRecord, KnowledgeData } from './types'

const texts = {} as any

function diseaseRecord(row: any): DiseaseRecord {
  const text = texts[row.id] ?? {}
  const [min, max] = row.incubation_days ?? []
  return {
    id: row.id,
    name: row.name,
    priority_tier: row.priority_tier,
    category: 'disease',
    idsr_category: row.idsr_category,
    idsr_source_ref: row.idsr_source_ref,
    case_definition: text.case_definition ?? { suspected: '' },
    alert_threshold: text.alert_threshold ?? '',
    epidemic_threshold: text.epidemic_threshold ?? '',
    incubation_period_days: text.incubation_period_days ?? null,
    who_category: row.who_category,
    severity: row.severity,
    case_fatality_rate_pct: row.case_fatality_rate_pct,
    syndromes: row.syndromes,
    incubation_days: row.incubation_days && { min, max, typical: '' },
    gates: { ...row.gates, hard_fail_if_absent: row.gates.hard_fail_if_absent ?? [] },
    hallmarks: row.hallmarks,
    key_distinguishers: text.key_distinguishers ?? [],
    symptom_weights: row.symptom_weights,
    absent_hallmark_penalties: row.absent_hallmark_penalties ?? {},
    exposure_weights: row.exposure_weights ?? {},
    negative_weights: row.negative_weights ?? {},
    outbreak_bonus: row.outbreak_bonus,
    alert_level_if_top_ranked: row.alert_level_if_top_ranked,
    recommended_tests: text.recommended_tests ?? [],
    immediate_actions: text.immediate_actions ?? [],
    vaccination_modifiers: row.vaccination_modifiers ?? {},
    onset_modifiers: row.onset_modifiers ?? {},
    who_basis: text.who_basis ?? '',
  }
}

export const builtinKnowledge: KnowledgeData = {
  metadata,
  sources,
  engine: engineRules,
  input_schema: inputSchema,
  symptom_catalog: symptomCatalog,
  exposure_catalog: exposureCatalog,
  priority_tiers: priorityTiers,
  diseases: diseaseRows.map((row) =>
    'category' in row
      ? ({ ...row, incubation_period_days: null } as unknown as EventRecord)
      : diseaseRecord(row),
  ),
  legacy_diseases: [],
  endemicCountries: Object.fromEntries(
    Object.entries(endemicRows).map(([id, codes]) => [id, codes.split(' ')]),
  ),
  caseDefinitions: {},
}
