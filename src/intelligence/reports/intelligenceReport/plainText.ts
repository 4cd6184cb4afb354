/*
 * Writes the finished sections as one text between a header and a closing frame, keeping their
 * order.
 */
import type { AuditedCase } from './auditedCase'
import { spaced } from './reportText'
import type { IntelligenceReportSection } from './intelligenceReportTypes'

const DOUBLE_RULE = '═'.repeat(72)
const RULE = '─'.repeat(72)

/**
 * An empty body passes no lines on, so it leaves no blank text line under the title.
 */
const sectionLines = ({ title, body, bullets }: IntelligenceReportSection): string[] => [
  RULE,
  title,
  RULE,
  ...spaced(body ? [body] : []),
  ...spaced(bullets),
]

/**
 * Each line gets its own newline, including the last, so the text ends with one.
 */
export const plainText = (
  { poe, context }: AuditedCase,
  generatedAt: string,
  sections: readonly IntelligenceReportSection[],
): string =>
  [
    DOUBLE_RULE,
    'ROR URA DISEASE INTELLIGENCE REPORT',
    `Generated: ${generatedAt}`,
    `POE: ${poe} | Officer: ${context.officer_name || 'N/A'}`,
    DOUBLE_RULE,
    '',
    ...sections.flatMap(sectionLines),
    DOUBLE_RULE,
    'END OF REPORT',
    DOUBLE_RULE,
  ]
    .map((line) => `${line}\n`)
    .join('')
