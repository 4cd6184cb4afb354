/*
 * Checks the finished report as a whole, from verdict to printed text, against a small engine and
 * a fixed clock. One full cholera case runs through the real scoring, while most other cases pass
 * in handmade results to reach exact scores, gaps and flags. A shared helper generates the report
 * and finds sections by the number in their title, so the assertions survive sections being left
 * out.
 */
import { describe, expect, it } from 'vitest'
import type { DiagnosisCandidate } from '../../engine/engineTypes'
import { mapToEngineCodes } from '../../exposures/exposureCatalogue'
import { engineOver, EVENTS } from '../../testing/smallBase'
import { candidate } from '../candidateFixture'
import type { ReportedResult } from '../reportInputs'
import { generateClinicalReport } from './generateClinicalReport'
import type { ClinicalReportContext } from './clinicalReportTypes'

/**
 * A handful of diseases keeps the expected names and counts predictable; the exclusion test
 * further down relies on at least five entries in this base.
 */
const small = engineOver('cholera', 'ebola_virus_disease', 'measles', ...EVENTS)
/**
 * Passed in as the clock, so that the printed header can be compared word for word.
 */
const moment = new Date('2026-05-05T08:30:00Z')

/**
 * Wraps the generator with defaults for the context and the time. The dot and space after the
 * number matter in the search: without them, 1 would also match the title of section 10.
 */
function report(result: ReportedResult, context: ClinicalReportContext = {}) {
  const written = generateClinicalReport(small, result, context, () => moment)
  const section = (number: number) => written.sections.find(({ title }) => title.startsWith(`${number}. `))
  return {
    ...written,
    section,
    // A missing section reads as an empty list, so a test fails on its expectation and not on a
    // property of undefined.
    bullets: (number: number) => section(number)?.bullets ?? [],
    numbers: written.sections.map(({ title }) => Number.parseInt(title)),
  }
}

/**
 * Covers the branches of the journey texts: one country has diseases in this base and a stated
 * role, the other has neither and must still be shown as visited.
 */
const choleraCase = {
  presentSymptoms: ['diarrhea', 'severe_dehydration'],
  absentSymptoms: ['fever', 'high_fever'],
  exposures: [{ exposure_code: 'UNSAFE_FOOD_WATER', response: 'YES' }],
  visitedCountries: [{ country_code: 'QT', travel_role: 'VISITED' }, { country_code: 'FR' }],
  vitals: { temperature_c: 36.8 },
  poeCode: 'POE-7',
  travelerGender: 'FEMALE',
  travelerAge: 34,
  travelerDirection: 'ENTRY',
} satisfies ClinicalReportContext

/**
 * Scores the context the way the engine expects it, with the answers first mapped to engine codes.
 * The report itself later receives the raw answers.
 */
const analysed = (context: ClinicalReportContext) =>
  small.getEnhancedScoreResult(
    context.presentSymptoms,
    context.absentSymptoms,
    mapToEngineCodes(context.exposures),
    context.visitedCountries,
    context.vitals,
  )

describe('the report on a suspected case of cholera', () => {
  const result = analysed(choleraCase)
  const written = report(result, choleraCase)

  it('explains the score by terms that stand in one column and add up', () => {
    // Skips the heading and takes the nine term rows. Their values begin at character 27, so a
    // label that breaks the column width fails the pattern below.
    const rows = written.bullets(3).slice(1, 10)
    const values = rows.map((row) => row.slice(27))
    expect(values.every((value) => /^[+-]?\d+ {2}pts/.test(value))).toBe(true)
    // Parsing stops at the first character after the digits, so the unit and the remark behind
    // each value do no harm.
    const sum = values.reduce((total, value) => total + Number.parseInt(value), 0)
    // Makes sure that the comparison with the final score is not met by rows that all read zero.
    expect(sum).toBeGreaterThan(50)
    // The engine's score stops at 100 while the printed terms may add up to more, hence the cap
    // before comparing.
    expect(Math.min(100, sum)).toBe(result.top_diagnoses[0]!.final_score)
    expect(written.bullets(3)[11]!.slice(27)).toMatch(/^100\/100 {3}\[█{20} 100\/100\]$/)
  })

  it('names the traveller, the journey and what is to be done', () => {
    expect(written.verdict).toBe('CRITICAL_EMERGENCY')
    // Section 10 is missing because this case has no officer override.
    expect(written.numbers).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9])
    expect(written.bullets(1)[0]).toBe(
      'Traveller: Female, 34-year-old, traveller screened at POE-7 — ENTRY direction',
    )
    expect(written.bullets(1)[3]).toBe('Countries visited (last 21 days): Dornesa (VISITED), FR (VISITED)')
    // The pattern spans several lines: `[^]*` also matches line breaks, which a plain dot would
    // not.
    expect(written.bullets(4).join('\n')).toMatch(
      /^ {2}Dornesa \(VISITED\) — Endemic diseases: Cholera, .*\n {5}→ 3 disease\(s\)[^]*\n {2}FR \(VISITED\) — No diseases/,
    )
    expect(written.bullets(8)).toContain('     → AGGRESSIVE IV/ORS REHYDRATION')
    expect(written.ihr_notification_text.split('\n')).toHaveLength(10)
    expect(written.summary_brief).toContain(
      'activated. Top clinical signal: Cholera (score 100/100, very_high',
    )
  })

  it('prints paragraphs before bullets, framed by rules', () => {
    const lines = written.printable_text.split('\n')
    // The header ends with a blank line, then comes the first title with its shorter rule.
    expect(lines.slice(0, 7)).toEqual([
      '═'.repeat(80),
      'ROR-URA CLINICAL INTELLIGENCE REPORT',
      'Generated: 2026-05-05T08:30:00.000Z | POE: POE-7',
      '═'.repeat(80),
      '',
      '1. EXECUTIVE SUMMARY',
      '─'.repeat(60),
    ])
    // Shows that the headline serves as the first paragraph, that a blank line follows each of the
    // two paragraphs, and that the bullets begin only after them.
    expect(lines.slice(7, 12)).toEqual([
      written.headline,
      '',
      written.sections[0]!.paragraphs[1],
      '',
      written.bullets(1)[0],
    ])
    expect(lines.at(-1)).toBe('═'.repeat(80))
  })
})

describe('verdicts', () => {
  const VHF = 'VHF_PROTOCOL_ACTIVATED'
  const BIOTERRORISM = 'BIOTERRORISM_PROTOCOL_ACTIVATED'

  // The scores stand on both sides of the limits at 20, 40 and 60. The last two rows keep the
  // score at 35, so only the flags can lift the verdict to critical; with both flags set, the
  // bioterrorism colour wins over the VHF one.
  it.each([
    [19, [], 'LOW_PROBABILITY', '#1565C0', 'low'],
    [20, [], 'MODERATE_CONCERN', '#F57F17', 'moderate'],
    [39, [], 'MODERATE_CONCERN', '#F57F17', 'moderate'],
    [40, [], 'HIGH_PROBABILITY', '#E65100', 'high'],
    [59, [], 'HIGH_PROBABILITY', '#E65100', 'high'],
    [60, [], 'CRITICAL_EMERGENCY', '#B71C1C', 'critical'],
    [35, [VHF], 'CRITICAL_EMERGENCY', '#B71C1C', 'critical'],
    [35, [BIOTERRORISM, VHF], 'CRITICAL_EMERGENCY', '#4A148C', 'critical'],
  ])('a score of %i with the flags %j', (final_score, global_flags, verdict, colour, severity) => {
    const written = report({ top_diagnoses: [candidate({ final_score })], global_flags })
    expect([written.verdict, written.risk_color, written.section(1)!.severity]).toEqual([
      verdict,
      colour,
      severity,
    ])
  })

  // Flag and score point in different directions here: the flag makes the verdict critical, yet
  // the headline still describes a score of 35.
  it('an emergency protocol leaves the headline to the score', () => {
    expect(report({ top_diagnoses: [candidate({ final_score: 35 })], global_flags: [VHF] }).headline).toBe(
      'Low-moderate probability signal for Cholera. Formal secondary assessment recommended.',
    )
  })

  // Sections 3, 7 and 10 drop out, and the remaining titles keep their own numbers instead of
  // closing the gaps.
  it('a healthy traveller is a non-case and keeps the numbers of the sections', () => {
    const written = report(small.getEnhancedScoreResult([], [], [], [], { temperature_c: 36.6 }))
    expect(written.verdict).toBe('NON_CASE')
    expect(written.numbers).toEqual([1, 2, 4, 5, 6, 8, 9])
    expect(written.bullets(1)).toContain(
      'CLASSIFICATION: NON-CASE — no infectious disease indicators detected',
    )
    // No context is passed, so this line consists of the fallback texts alone.
    expect(written.bullets(1)[0]).toBe(
      'Traveller: Unknown gender, age unknown, traveller screened at Unknown POE',
    )
    expect(written.sms_alert).toBe('POE ALERT: Non-case. No infectious indicators. ')
    expect(written.ihr_notification_text).toBe('')
  })

  // The name alone is 200 characters long, which forces the message to be cut.
  it('a text message holds 160 characters', () => {
    const written = report({ top_diagnoses: [candidate({ name: 'Long name '.repeat(20) })] })
    expect(written.sms_alert).toHaveLength(160)
  })
})

describe('vital signs', () => {
  // Each row lists the readings and the openings of the lines they should give, in order. The
  // value 38.46 separates the printed figure from the tested one. The two full rows sit on or next
  // to the limits: a pulse of 100 and a pressure of 180 are still silent, so five readings give
  // four lines.
  it.each<[ClinicalReportContext['vitals'], string[]]>([
    [{}, ['Temperature not recorded.']],
    [{ temperature_c: 38.46 }, ['Temperature 38.5°C — low-grade fever.']],
    [{ temperature_c: 34.9 }, ['Temperature 34.9°C — HYPOTHERMIA.']],
    [
      { temperature_c: 37, oxygen_saturation: 88, pulse_rate: 100, respiratory_rate: 25, bp_systolic: 80 },
      [
        'Temperature 37.0°C — within normal range.',
        'SpO₂ 88% — severe hypoxia',
        'Respiratory rate 25/min — elevated.',
        'BP 80 mmHg systolic — hypotension',
      ],
    ],
    [
      { temperature_c: 41, oxygen_saturation: 87, pulse_rate: 49, respiratory_rate: 9, bp_systolic: 180 },
      [
        'Temperature 41.0°C — extreme hyperpyrexia.',
        'SpO₂ 87% — CRITICAL HYPOXIA.',
        'Pulse 49 bpm — bradycardia.',
        'Respiratory rate 9/min — critically reduced.',
      ],
    ],
  ])('%j', (vitals, openings) => {
    const lines = report({}, { vitals }).bullets(2)
    // Comparing the count catches a line from a sign that should have stayed silent, which the
    // check of the openings alone would miss.
    expect(lines).toHaveLength(openings.length)
    openings.forEach((opening, index) => expect(lines[index]).toContain(`  » ${opening}`))
  })
})

describe('the differential diagnosis', () => {
  // The second score is derived from the gap, so a gap of 50 leaves Measles at 10, below the 15
  // points needed to count as ranked.
  const ranked = (gap: number): DiagnosisCandidate[] => [
    candidate({ final_score: 60 }),
    candidate({ disease_id: 'measles', name: 'Measles', final_score: 60 - gap }),
  ]

  // The pair 8 and 9 pins the lower limit of the wording, 21 lies just above the upper one, and 1
  // checks the singular.
  it.each([
    [21, 'by 21 points. This gap is clinically significant'],
    [9, 'by 9 points. This gap is meaningful but not conclusive. The Measles diagnosis'],
    [8, 'by only 8 points. These diagnoses have VERY SIMILAR'],
    [1, 'by only 1 point. These diagnoses have VERY SIMILAR'],
  ])('weighs a gap of %i', (gap, text) => {
    expect(
      report({ top_diagnoses: ranked(gap) })
        .bullets(7)
        .join('\n'),
    ).toContain(`→ Ranked below Cholera ${text}`)
  })

  // Cholera is ranked with 60 points, so the five examples are Ebola, Measles and three further
  // entries of the base. Only the first two have reasons against them, which is why five are
  // counted but two are printed.
  it('gives the reasons against a disease that fell out', () => {
    const lines = report(
      { top_diagnoses: ranked(50) },
      { presentSymptoms: ['diarrhea', 'severe_dehydration'] },
    )
    const excluded = lines.bullets(7).filter((line) => line.startsWith('  ✗'))
    expect(lines.section(7)!.paragraphs[1]).toContain('(5 examples)')
    expect(excluded.map((line) => line.split(' — ')[0])).toEqual([
      '  ✗ Ebola Virus Disease (EVD)',
      '  ✗ Measles',
    ])
  })
})

// With a LOW risk level, the advice comes from that level: the exact comparison at the end shows
// that the candidate's own action is not listed. The gate row is still printed with its zero,
// although the paragraph on the gates is gone.
it('an everyday illness gets the actions of its risk and no gate analysis', () => {
  const illness = candidate({
    disease_id: 'acute_gastroenteritis',
    name: 'Acute gastroenteritis',
    final_score: 22,
    score_breakdown: { gate_score: 0, symptom_score: 22 },
    immediate_actions: ['Symptomatic care'],
  })
  const written = report({ top_diagnoses: [illness], ihr_risk: { risk_level: 'LOW' } })
  expect(written.section(3)!.paragraphs).toHaveLength(1)
  expect(written.bullets(3)[1]).toBe(
    '  Gate score:              +0  pts  (SOFT FAIL — required symptom group not met → −18)',
  )
  expect(written.bullets(8)).toEqual([
    '\n  📋 CLINICAL ACTIONS:',
    '     → Health advice provided to traveller',
    '     → Advise to seek medical attention if symptoms worsen within 48–72 hours',
    '     → Provide emergency contact number for POE health facility',
  ])
})

it('grades the data by how much was asked and answered', () => {
  const overall = (context: ClinicalReportContext) =>
    report({}, context)
      .bullets(9)
      .find((line) => line.includes('Overall'))
  // The lower-case answer shows that the response is recognised whatever its case.
  const yes = { exposure_code: 'VECTOR_TICK', response: 'yes' }
  // Reaches the top of each part of the score: four present symptoms give 25, three absent ones
  // 15, two confirmed answers 20, one vital sign 20 and one country 20. The same answer given
  // twice counts twice.
  const thorough = {
    presentSymptoms: ['fever', 'cough', 'coryza', 'headache'],
    absentSymptoms: ['bleeding', 'jaundice', 'stiff_neck'],
    exposures: [yes, yes],
    vitals: { pulse_rate: 80 },
    visitedCountries: [{ country_code: 'CD' }],
  }
  expect(overall(thorough)).toBe('\n  Overall data quality: STRONG (100/100)')
  expect(overall({ presentSymptoms: ['fever'] })).toBe('\n  Overall data quality: WEAK (5/100)')
  // Cuts the same three characters out of all five rows; a value that starts one place too early
  // or late would show up here.
  expect(
    report({}, thorough)
      .bullets(9)
      .slice(1, 6)
      .map((row) => row.slice(31, 34)),
  ).toEqual([' 4 ', ' 3 ', ' 2 ', ' YE', ' YE'])
})

it('documents what the officer decided against the engine', () => {
  // A note alone does not open section 10; it needs an actual decision, such as the added disease
  // below.
  expect(report({}, { officerOverride: { overrideNote: 'Seen this before' } }).section(10)).toBeUndefined()
  const written = report(
    {},
    { officerOverride: { addedDiseases: ['measles'], overrideNote: 'Koplik spots' } },
  )
  expect(written.bullets(10).slice(1, 3)).toEqual([
    '  • Officer-added suspected diseases: measles',
    '  • Officer justification: "Koplik spots"',
  ])
})
