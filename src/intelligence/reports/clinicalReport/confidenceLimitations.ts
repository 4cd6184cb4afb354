/*
 * Builds the section that tells the officer how far the assessment can be relied on, judged by how
 * much was recorded and not by what was found. Five kinds of input earn points towards a score out
 * of 100, which is turned into a grade, a conclusion and the section's severity. The rows above
 * that total show the single inputs, with the three counts graded by the same scale of words.
 */
import { columnRow, countries } from './labels'
import type { ReportCase, SectionBuilder } from './reportCase'

type Grade = 'STRONG' | 'MODERATE' | 'WEAK'

/**
 * Both limits are inclusive, and the strong one has to be the higher, since it is tested first.
 */
const gradeOf = (value: number, strong: number, moderate: number): Grade =>
  value >= strong ? 'STRONG' : value >= moderate ? 'MODERATE' : 'WEAK'

/**
 * One recorded value is enough, whichever sign it belongs to. A value of 0 counts as recorded;
 * null and undefined do not.
 */
const hasVitals = ({ vitals }: ReportCase): boolean => Object.values(vitals).some((value) => value != null)

/**
 * The parts reach at most 25 + 15 + 20 + 20 + 20 = 100, which is why the total can be printed as a
 * score out of 100. A case with one present symptom and nothing else scores 5.
 */
function dataQuality(report: ReportCase): number {
  const { present, absent, confirmed, visitedCountries } = report
  // Points rise in steps: one symptom gives 5, two or three give 15, four or more give 25. The
  // multiplication is only reached for a count of 0 or 1.
  const symptoms = present.length >= 4 ? 25 : present.length >= 2 ? 15 : present.length * 5
  const exclusions = absent.length >= 3 ? 15 : absent.length > 0 ? 8 : 0
  // The first two confirmed exposures earn ten points each; further ones add nothing.
  const exposures = Math.min(confirmed.length, 2) * 10
  return (
    symptoms + exclusions + exposures + (hasVitals(report) ? 20 : 0) + (visitedCountries.length > 0 ? 20 : 0)
  )
}

const CONCLUSIONS: Record<Grade, string> = {
  STRONG:
    'Sufficient data for confident clinical triage. The top diagnosis has strong evidential support from the inputs provided.',
  MODERATE:
    'Moderate data quality. The triage recommendation is directionally correct but additional clinical data would substantially improve confidence.',
  WEAK: 'Weak data quality. This assessment provides initial orientation only. A complete symptom assessment, travel history, exposure questionnaire, and vital signs are urgently needed before clinical decisions are made.',
}

/**
 * The limits given to the grades here repeat the steps used for the score: 4 and 2 for present
 * symptoms, 3 and 1 for absent ones, 2 and 1 for exposures. Change both places together, or a
 * row's grade will no longer agree with the points it earned.
 */
function qualityRows(report: ReportCase): string[] {
  const { present, absent, confirmed, visitedCountries } = report
  // One label width for all rows keeps their values in a single column.
  const row = (label: string, value: string) => columnRow(label, 33, value)
  const travelled = visitedCountries.length
  return [
    row(
      'Symptoms confirmed present:',
      `${present.length} (${gradeOf(present.length, 4, 2)} — ≥4 recommended for confident discrimination)`,
    ),
    row(
      'Symptoms confirmed absent:',
      `${absent.length} (${gradeOf(absent.length, 3, 1)} — explicit absent symptoms enable absent-hallmark penalty logic)`,
    ),
    row(
      'Confirmed exposures (YES):',
      `${confirmed.length} (${gradeOf(confirmed.length, 2, 1)} — exposure signals often add 10–20+ points for rare diseases)`,
    ),
    row(
      'Vital signs recorded:',
      hasVitals(report)
        ? 'YES — enables temperature-based onset modifiers and SpO₂ emergency escalation'
        : 'NO — significant data gap. SpO₂ <90% alone triggers SARI emergency regardless of other findings.',
    ),
    row(
      'Travel history documented:',
      travelled > 0
        ? `YES — ${countries(travelled)} → outbreak_context bonus applied`
        : 'NO — outbreak_context bonus is zero for all diseases. This is the largest avoidable data gap.',
    ),
  ]
}

const limitations = (diseaseCount: number): string[] => [
  "  1. This is a clinical decision-support tool, not a diagnostic system. It augments the officer's judgement and does not replace it: it cannot see the patient.",
  `  2. Scores represent relative probability among the ${diseaseCount} diseases in this database. Diseases outside the catalogue cannot be scored; there the officer's own suspicion takes precedence.`,
  '  3. The outbreak_context bonus (up to 25 points) is substantial. If travel is concealed, the scores of endemic diseases come out too low.',
  '  4. Only confirmed presence and confirmed absence count. A symptom left "UNKNOWN" contributes nothing; marking absent symptoms explicitly improves the absent-hallmark logic.',
  '  5. Laboratory confirmation is required for all cases. The WHO three-tier case definition (suspected → probable → confirmed) exists because clinical features alone do not suffice. This engine works at the SUSPECTED tier.',
]

export const confidenceLimitations: SectionBuilder = (report) => {
  const diseaseCount = report.diseases.diseases.length
  const quality = dataQuality(report)
  // The lower limit is also the one that decides the severity below. A score of 39 is WEAK and
  // shown as high severity, while 40 is MODERATE and shown as low.
  const grade = gradeOf(quality, 70, 40)
  return {
    id: 'confidence_limitations',
    title: '9. CONFIDENCE ASSESSMENT & DATA QUALITY',
    severity: quality < 40 ? 'high' : 'low',
    icon: '📈',
    paragraphs: [
      `The diagnostic confidence of this assessment is a function of data completeness. The engine scored ${diseaseCount} diseases but its discrimination power is limited by the data provided. A data quality score has been computed from the richness of clinical inputs:`,
      'IMPORTANT LIMITATIONS OF THIS SYSTEM:',
    ],
    bullets: [
      'Data Quality Assessment:',
      ...qualityRows(report),
      `\n  Overall data quality: ${grade} (${quality}/100)`,
      `  → ${CONCLUSIONS[grade]}`,
      ...limitations(diseaseCount),
    ],
  }
}
