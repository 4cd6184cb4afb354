/*
 * Chooses the verdict, headline and colour of the whole report. A non-case has a fixed judgement,
 * and other cases are judged by the score of the leading diagnosis. Emergency flags are applied
 * last, so they can raise whichever judgement came out. The result must already be completed,
 * since its flags and diagnoses are read without a check.
 */
import type { DiagnosisCandidate } from '../../engine/engineTypes'
import type { ReportedResult } from '../reportInputs'
import type { ClinicalReport } from './clinicalReportTypes'

type Judgement = Pick<ClinicalReport, 'verdict' | 'headline' | 'risk_color'>

/**
 * The tests run upwards and return early, so each one relies on those before it. A score of 20 is
 * already MODERATE_CONCERN, 40 is HIGH_PROBABILITY, and 60 is CRITICAL_EMERGENCY.
 */
function judgeScore(top: DiagnosisCandidate | undefined): Judgement {
  if (!top || top.final_score < 20)
    return {
      verdict: 'LOW_PROBABILITY',
      headline:
        'Insufficient symptom-disease correlation. Scores below threshold for any reportable disease. Monitor and reassess.',
      risk_color: '#1565C0',
    }
  // An empty name also falls back to the id, so the headline still says which disease is meant.
  const name = top.name || top.disease_id
  if (top.final_score < 40)
    return {
      verdict: 'MODERATE_CONCERN',
      headline: `Low-moderate probability signal for ${name}. Formal secondary assessment recommended.`,
      risk_color: '#F57F17',
    }
  if (top.final_score < 60)
    return {
      verdict: 'HIGH_PROBABILITY',
      headline: `Moderate-high clinical probability for ${name}. Isolation, IHR notification, and laboratory confirmation are indicated.`,
      risk_color: '#E65100',
    }
  return {
    verdict: 'CRITICAL_EMERGENCY',
    headline: `HIGH-CONFIDENCE signal for ${name} (${(top.confidence_band ?? 'low').toUpperCase()} band, score ${top.final_score}/100). IHR emergency protocol activated.`,
    risk_color: '#B71C1C',
  }
}

/** An emergency protocol raises the verdict and the colour; the headline stays that of the score. */
export function judge(result: Required<ReportedResult>): Judgement {
  const judgement: Judgement = result.is_non_case
    ? {
        verdict: 'NON_CASE',
        headline:
          'No clinical indicators of infectious disease detected. Traveller meets criteria for non-case classification.',
        risk_color: '#2E7D32',
      }
    : judgeScore(result.top_diagnoses[0])
  // Tested before the VHF flag, so this colour wins when both are set. The verdict and colour
  // stand after the spread because later properties replace earlier ones. A flag also lifts a
  // NON_CASE to CRITICAL_EMERGENCY.
  if (result.global_flags.includes('BIOTERRORISM_PROTOCOL_ACTIVATED'))
    return { ...judgement, verdict: 'CRITICAL_EMERGENCY', risk_color: '#4A148C' }
  if (result.global_flags.includes('VHF_PROTOCOL_ACTIVATED'))
    return { ...judgement, verdict: 'CRITICAL_EMERGENCY', risk_color: '#B71C1C' }
  return judgement
}
