import { codeText } from '@/core/text'
import type { DiseaseEntry } from './browserData'

const hasSyndrome = (record: DiseaseEntry, ...parts: string[]) =>
  record.syndromes.some((syndrome) => parts.some((part) => syndrome.includes(part)))

export const DISEASE_CHIPS = [
  { id: 'tier1', label: 'IHR Tier 1', passes: (record) => record.priority_tier === 'tier_1_ihr_critical' },
  { id: 'tier2', label: 'IHR Tier 2', passes: (record) => record.priority_tier === 'tier_2_ihr_annex2' },
  {
    id: 'critical',
    label: 'Critical Alert',
    passes: (record) => record.alert_level_if_top_ranked === 'critical',
  },
  { id: 'vhf', label: 'VHF', passes: (record) => record.syndromes.includes('vhf') },
  { id: 'neuro', label: 'Neurological', passes: (record) => hasSyndrome(record, 'neuro', 'encephal') },
  { id: 'idsr_pheic', label: 'IDSR · PHEIC', passes: (record) => record.idsr_category === 'pheic' },
  {
    id: 'idsr_epidemic',
    label: 'IDSR · Epidemic-prone',
    passes: (record) => record.idsr_category === 'epidemic_prone',
  },
  {
    id: 'idsr_eradication',
    label: 'IDSR · Eradication',
    passes: (record) => record.idsr_category === 'eradication_elimination',
  },
  {
    id: 'idsr_other',
    label: 'IDSR · Other major',
    passes: (record) => record.idsr_category === 'other_major_public_health',
  },
] as const satisfies readonly { id: string; label: string; passes: (record: DiseaseEntry) => boolean }[]

export type ChipId = (typeof DISEASE_CHIPS)[number]['id']

const comparable = (text: string) => codeText(text).toLowerCase()

/** Symptoms are found by their ids, typed as words or as they are written. */
function matches(record: DiseaseEntry, query: string): boolean {
  const texts = [record.name, record.id, ...record.syndromes, ...(record.key_distinguishers ?? [])]
  const symptoms = Object.keys(record.symptom_weights ?? {})
  const symptomQuery = query.replaceAll(/\s+/g, '_')
  return (
    [...texts, ...symptoms].some((text) => comparable(text).includes(query)) ||
    symptoms.some((id) => id.includes(symptomQuery))
  )
}

export function filterDiseases(
  records: readonly DiseaseEntry[],
  activeChip: ChipId | null,
  searchText: string,
): DiseaseEntry[] {
  const chip = DISEASE_CHIPS.find(({ id }) => id === activeChip)
  const query = searchText.trim().toLowerCase()
  return records.filter(
    (record) => (!chip || chip.passes(record)) && (query === '' || matches(record, query)),
  )
}
