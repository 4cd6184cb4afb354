/*
 * Measures how much of the symptom catalogue was assessed and words what that means for the
 * reliability of the result. Present and absent answers both count as assessed, and the rounded
 * percentage decides the section's level and its closing advice. The section is written for each
 * case, non-cases included.
 */
import type { SectionBuilder } from './auditedCase'

/**
 * Works on the rounded percentage, and each limit belongs to the band above it: 29 is low, 30 and
 * 59 are moderate, 60 is good.
 */
function coverageReading(percent: number): string {
  if (percent < 30)
    return `⚠ LOW DATA COMPLETENESS: Only ~${percent}% of symptoms assessed. The engine's accuracy is substantially reduced when most symptoms are not assessed. Consider a more thorough symptom inventory before the disposition is finalised.`
  if (percent < 60)
    return `MODERATE DATA: ~${percent}% symptom coverage. Assessment is reasonably reliable for common syndrome patterns, but additional symptom clarification would improve precision.`
  return `GOOD DATA COVERAGE: ~${percent}% symptom coverage. The engine has sufficient information for a reliable clinical probability assessment.`
}

export const dataQuality: SectionBuilder = ({ diseases, result, context }) => {
  const {
    symptoms_count = 0,
    absent_count = 0,
    exposures_count = 0,
    confidence_baseline,
  } = result.input_summary
  // An empty catalogue has length 0, which would make the division below meaningless, so 60 stands
  // in; ?? would let the 0 through.
  const catalogued = diseases.symptom_catalog.length || 60
  // A denied symptom is as informative here as a confirmed one: 20 present and 5 absent of 83 make
  // 25 assessed, or 30%. Exposures are reported but do not enter the percentage.
  const assessed = symptoms_count + absent_count
  const percent = Math.round((assessed / catalogued) * 100)
  const visited = context.visited_countries?.length ?? 0
  return {
    id: 'data_quality',
    title: '📊 DATA QUALITY & ASSESSMENT LIMITATIONS',
    level: percent < 30 ? 'high' : 'info',
    body: 'The engine is a probabilistic decision-support system: the quality of its output is proportional to the completeness of the clinical data entered. The assessment below describes the data quality of this case and the gaps whose filling would improve diagnostic accuracy.',
    bullets: [
      `Symptoms confirmed PRESENT: ${symptoms_count}`,
      `Symptoms confirmed ABSENT: ${absent_count}`,
      `Symptoms left as UNKNOWN: ~${Math.max(0, catalogued - assessed)} (not assessed by officer)`,
      `Exposure signals assessed: ${exposures_count}`,
      `Data completeness index: ~${percent}% of full symptom catalog assessed`,
      `Travel history recorded: ${visited > 0 ? `${visited} countr(ies)` : 'None recorded'}`,
      `Assessment confidence baseline: ${confidence_baseline || 'N/A'}`,
      '',
      coverageReading(percent),
      '',
      'DATA GAPS THAT WOULD MOST CHANGE THIS ASSESSMENT:',
      '  • Confirming or denying haemorrhagic symptoms (bleeding, petechiae) — would activate or deactivate VHF protocol.',
      '  • Clarifying exact travel dates vs. symptom onset — enables incubation window validation.',
      '  • Laboratory confirmation — required for any definitive WHO case classification.',
      '  • Vaccination history — would activate vaccination modifier weights in the engine.',
    ],
  }
}
