/*
 * Joins the report header, the finished sections and the disclaimer into one plain text with line
 * breaks.
 */
import type { ReportCase } from './reportCase'
import type { ClinicalReportSection } from './clinicalReportTypes'

const RULE = '═'.repeat(80)

/**
 * A blank line follows each paragraph but not each bullet. Bullets that need space above them
 * bring their own leading line break. Severity and icon are not printed.
 */
const sectionLines = ({ title, paragraphs, bullets }: ClinicalReportSection): string[] => [
  '',
  title,
  '─'.repeat(60),
  ...paragraphs.flatMap((paragraph) => [paragraph, '']),
  ...bullets,
]

export const printableText = (
  { generated_at, poe }: ReportCase,
  sections: readonly ClinicalReportSection[],
): string =>
  [
    RULE,
    'ROR-URA CLINICAL INTELLIGENCE REPORT',
    `Generated: ${generated_at} | POE: ${poe}`,
    RULE,
    ...sections.flatMap(sectionLines),
    '',
    RULE,
    'END OF REPORT — ROR-URA Unified Explainable Matcher v3',
    'DISCLAIMER: Clinical decision-support only. Does not replace qualified clinician assessment or laboratory confirmation.',
    RULE,
  ].join('\n')
