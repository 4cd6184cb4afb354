import { DISEASES } from '@/intelligence/diseases'
import type { CaseFileDisease } from '@/records/caseFile'

/** A suspected disease in words, as far as anybody has given it a name. */
export const suspectName = ({ disease_code, disease_name }: CaseFileDisease): string =>
  disease_name || DISEASES.getDiseaseById(disease_code, { includeLegacy: true })?.name || disease_code || ''
