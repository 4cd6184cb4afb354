import info from './symptomInfo.data.json'

/** What an officer at a border should know of a sign. English, and shown as it is written. */
export interface SymptomInfo {
  definition: string
  clinical_signs: string[]
  rash_distribution?: string
  progression?: string
  differentiation: string
  who_source: string
}

export const SYMPTOM_CLINICAL_INFO: Readonly<Record<string, SymptomInfo>> = info
