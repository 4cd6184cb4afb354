/*
 * Builds the section on exposures from the answers already sorted into confirmed and denied. The
 * question catalogue supplies the risk level, engine signals and linked diseases for each code,
 * and answers that are neither confirmed nor denied are only counted. The section is built for
 * every case, even without answers.
 */
import { getByCode } from '../../exposures/exposureCatalogue'
import type { ExposureAnswer } from '../../exposures/exposureTypes'
import { exposureLabel } from './labels'
import type { SectionBuilder } from './reportCase'

const NONE_CONFIRMED =
  '  None — absence of confirmed risk exposures reduces the probability of high-specificity diseases that require zoonotic, nosocomial, or funeral-rite transmission pathways (e.g. CCHF, Ebola funeral transmission, Nipah bat cave exposure).'

/**
 * A code unknown to the catalogue still gets its first line, with MODERATE as the default risk;
 * the detail lines are then skipped.
 */
function confirmedLines({ exposure_code }: ExposureAnswer): string[] {
  const question = getByCode(exposure_code)
  const lines = [`  ✓ ${exposureLabel(exposure_code)} [${question?.risk_level ?? 'MODERATE'} RISK]`]
  if (question?.engine_codes.length)
    lines.push(`     Engine signals activated: ${question.engine_codes.join(', ')}`)
  if (question?.priority_diseases.length)
    lines.push(`     Most relevant for: ${question.priority_diseases.join(', ')}`)
  // The warning needs both the flag and a message; either alone prints nothing.
  if (question?.critical_flag && question.critical_message)
    lines.push(`     ⚠ CRITICAL: ${question.critical_message}`)
  return lines
}

/**
 * A denial is worth a line only if the catalogue links the exposure to diseases; otherwise the
 * list stays empty.
 */
function deniedLines({ exposure_code }: ExposureAnswer): string[] {
  const diseases = getByCode(exposure_code)?.priority_diseases ?? []
  return diseases.length > 0
    ? [`  ✗ ${exposureLabel(exposure_code)} [NO] → makes ${diseases.join(', ')} less likely`]
    : []
}

/**
 * One or two confirmed exposures make the section moderate, three or more make it high. All
 * confirmed answers are listed, but only the first five denials are looked at, although the
 * heading counts them all. The unknown figure is what remains: with ten answers, two confirmed and
 * five denied, it is 3.
 */
export const exposureAnalysis: SectionBuilder = ({ answers, confirmed, denied }) => ({
  id: 'exposure_analysis',
  title: '5. STRUCTURED EXPOSURE RISK ANALYSIS',
  severity: confirmed.length > 2 ? 'high' : confirmed.length > 0 ? 'moderate' : 'low',
  icon: '🔍',
  paragraphs: [
    "Structured exposure questioning is the second most powerful clinical signal after travel history at a point of entry (WHO Integrated Disease Surveillance and Response methodology). The questionnaire used the exposure catalogue with its explicit engine-code mapping: each YES answer was translated into one or more engine signals, which the diseases' exposure_weights then score.",
  ],
  bullets: [
    `Exposures confirmed YES (${confirmed.length}):`,
    ...(confirmed.length > 0 ? confirmed.flatMap(confirmedLines) : [NONE_CONFIRMED]),
    `Exposures confirmed NO (${denied.length}):`,
    ...denied.slice(0, 5).flatMap(deniedLines),
    `Unknown/not assessed (${answers.length - confirmed.length - denied.length}): These exposures contribute neither positive nor negative signals. An explicit YES or NO to every question significantly improves precision. Answers of "UNKNOWN" are missing data: they neither include nor exclude a disease.`,
  ],
})
