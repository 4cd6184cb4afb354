import { codeText } from '@/core/text'
import { displayDiseaseName } from '@/intelligence/diseaseNames'
import { DISEASES } from '@/intelligence/diseases'
import { likelySuspects } from '@/intelligence/engine/protocols'
import type { EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import type { Tone } from '@/ui/tone'
import type { CaseFormState } from '../caseFormState'

/** What the analysis step shows of a result. The result itself is never changed. */

type Symptoms = CaseFormState['symptoms']

const FLAG_BANNERS: Readonly<Record<string, string>> = {
  VHF_PROTOCOL_ACTIVATED: '🔴 VHF PROTOCOL ACTIVATED — Full PPE & Isolation',
  AFP_SURVEILLANCE_ACTIVATED: '⚠ AFP SURVEILLANCE ACTIVATED — Stool specimens × 2',
  CHOLERA_PROTOCOL_ACTIVATED: '⚠ CHOLERA PROTOCOL — Aggressive rehydration',
  RABIES_PROTOCOL_ACTIVATED: '🔴 RABIES PROTOCOL — Emergency referral immediately',
  BIOTERRORISM_PROTOCOL_ACTIVATED: '🔴 BIOTERRORISM PROTOCOL — Maximum isolation + WHO',
  NEEDS_IMMEDIATE_ISOLATION: '⚠ IMMEDIATE ISOLATION REQUIRED',
  NEEDS_EMERGENCY_REFERRAL: '⚠ EMERGENCY REFERRAL — DO NOT DELAY',
}

/** The haemorrhagic protocol is ordered on these signs only. */
const BLEEDING_FOR_PROTOCOL = [
  'bleeding',
  'petechial_or_purpuric_rash',
  'bloody_diarrhea',
  'hematemesis',
  'melena',
  'epistaxis',
  'gum_bleeding',
]

/** Without one of these, reasons that speak of haemorrhagic fevers would only alarm. */
const BLEEDING_FOR_REASONS = [
  'bleeding',
  'bleeding_gums_or_nose',
  'bloody_sputum',
  'haematemesis',
  'haematochezia',
  'haematuria',
  'haemorrhagic_skin_rash',
  'petechial_or_purpuric_rash',
  'bruising_or_ecchymosis',
  'melena',
  'bloody_diarrhea',
  'blood_in_vomit',
]
const HAEMORRHAGIC = /vhf|ebola|marburg|lassa|cchf|hantavirus|nipah|rift ?valley|\bha?emorrhag/i

const isAnyPresent = (symptoms: Symptoms, codes: readonly string[]): boolean =>
  Object.values(symptoms).some(
    ({ symptom_code, is_present }) => is_present === 1 && codes.includes(symptom_code.toLowerCase()),
  )

/** What protects the officer, in the order in which the engine gives it. */
export const flagBanners = ({ global_flags }: EnhancedScoreResult, symptoms: Symptoms): string[] =>
  global_flags.flatMap((flag) => {
    if (!Object.hasOwn(FLAG_BANNERS, flag)) return []
    const isOpen = flag !== 'VHF_PROTOCOL_ACTIVATED' || isAnyPresent(symptoms, BLEEDING_FOR_PROTOCOL)
    return isOpen ? [FLAG_BANNERS[flag]!] : []
  })

export function reasoningLines({ ihr_risk }: EnhancedScoreResult, symptoms: Symptoms): string[] {
  const lines = ihr_risk?.reasoning ?? []
  const shown = isAnyPresent(symptoms, BLEEDING_FOR_REASONS)
    ? lines
    : lines.filter((line) => !HAEMORRHAGIC.test(line))
  return shown.slice(0, 3)
}

/** Diseases that go round where the traveller has been, each name once. */
export function endemicZones({ outbreak_context_used }: EnhancedScoreResult): string[] {
  const names = outbreak_context_used.map((id) =>
    displayDiseaseName(id)
      .replace(/\s*\([^)]*\)\s*/g, ' ')
      .trim(),
  )
  return [...new Set(names.filter(Boolean))]
}

const RISK_ORDERS: Readonly<Record<string, readonly string[]>> = {
  CRITICAL: ['Initiate immediate isolation with full PPE.', 'Notify national IHR focal point without delay.'],
  HIGH: ['Apply infection prevention precautions.', 'Refer to health facility for further assessment.'],
}

const MOST_ORDERS = 8
const PROTECTS = /isolat|precaution|separate room/i
/** What lets the traveller go on, as an order of its own or at the end of one. */
const RELEASES = /(; )?\bno isolation\b.*/i

/**
 * What to do at once: for the risk, then for each likely suspect. That one of them needs no isolation is not
 * said beside an order to isolate.
 */
export function immediateActions(result: EnhancedScoreResult, mayRelease = true): string[] {
  const forRisk = RISK_ORDERS[result.ihr_risk?.risk_level] ?? []
  const forSuspects = likelySuspects(result).flatMap((suspect) => {
    const known = DISEASES.getDiseaseById(suspect.disease_id, { includeLegacy: true }) as {
      immediate_actions?: readonly string[]
    } | null
    return known?.immediate_actions ?? suspect.immediate_actions ?? []
  })
  const orders = [...forRisk, ...forSuspects]
  const strict = orders.map((order) => order.replace(RELEASES, '')).filter(Boolean)
  const isFree = mayRelease && !strict.some((order) => PROTECTS.test(order))
  return [...new Set(isFree ? orders : strict)].slice(0, MOST_ORDERS)
}

/** Nobody hears of a traveller for whom nothing has to be done. */
export const levelsToNotify = (result: EnhancedScoreResult): string[] =>
  result.ihr_risk?.ihr_alert_required || immediateActions(result).length
    ? ['POE', 'District', 'PHEOC', 'National']
    : []

/** "tier_1_ihr_critical" as "T1 ihr critical". */
export const tierTag = (tier: string | null | undefined): string => codeText(tier).replace('tier ', 'T')

export const scoreTone = (score: number): Tone =>
  score >= 60 ? 'critical' : score >= 35 ? 'warning' : 'neutral'
