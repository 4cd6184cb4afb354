import { DISEASES } from '@/intelligence/diseases'
import type { CaseFileDisease } from '@/records/caseFile'

/** A suspected disease in words, as far as anybody has given it a name. */
export const suspectName = ({ disease_code, disease_name }: CaseFileDisease): string =>
  disease_name || DISEASES.getDiseaseById(disease_code, { includeLegacy: true })?.name || disease_code || ''

/** A confidence in whole percent, from a share of 1 or a percentage. */
export function confidencePercent(value: unknown): number {
  const confidence = Number(value)
  if (!Number.isFinite(confidence)) return 0
  return Math.round(confidence <= 1 ? confidence * 100 : confidence)
}
