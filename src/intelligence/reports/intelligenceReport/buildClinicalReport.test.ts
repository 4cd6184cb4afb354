/*
 * Checks the clinical report as a whole and the disease section term by term, against a small
 * disease base with a fixed clock and random number. The report helper builds a full report and
 * adds lookups by section id, while the score tests call the section builder directly with
 * hand-made candidates. Several expectations sit on both sides of a threshold, so moving a
 * boundary by one point breaks a row.
 */
import { describe, expect, it } from 'vitest'
import { engineOver, EVENTS } from '../../testing/smallBase'
import { candidate } from '../candidateFixture'
import { profileOf, type ReportedResult } from '../reportInputs'
import { buildClinicalReport } from './buildClinicalReport'
import { buildDiseaseSection } from './diseaseSection'
import { explainIncubation } from './profileExplanations'
import { scoreBar } from './reportText'
import type { IntelligenceReportContext } from './intelligenceReportTypes'

const small = engineOver('cholera', 'ebola_virus_disease', 'measles', 'yellow_fever', 'leprosy', ...EVENTS)
/**
 * The assertion holds only for ids that were put into the small base above.
 */
const record = (id: string) => profileOf(small, id)!
const moment = new Date('2026-05-05T08:30:00Z')

/**
 * Passes a missing result or context straight through, so the report's own defaults are under test
 * as well. The fixed moment and the fixed 0.5 make the report id and the timestamp repeatable.
 */
function report(result?: ReportedResult, context?: IntelligenceReportContext) {
  const written = buildClinicalReport(
    small,
    result,
    context,
    () => moment,
    () => 0.5,
  )
  const section = (id: string) => written.sections.find((one) => one.id === id)
  return { ...written, section, ids: written.sections.map(({ id }) => id) }
}

describe('which sections a report has', () => {
  // With no symptoms assessed, coverage stays under 30%, so the data quality section reads high
  // even though the traveller is a non-case.
  it('a healthy traveller', () => {
    const written = report(small.getEnhancedScoreResult([], [], [], [], { temperature_c: 36.6 }))
    expect(written.ids).toEqual(['executive_summary', 'data_quality', 'algorithm_transparency'])
    expect(written.sections.map(({ level }) => level)).toEqual(['info', 'high', 'info'])
    expect(written.summary).toEqual({
      headline: 'NON-CASE — No clinical indicators detected',
      top_diagnosis: 'NON_CASE',
      confidence: 'HIGH (non-case)',
      ihr_required: false,
      routing: 'DISTRICT',
      alert_level: 'NON_CASE',
      action_required: 'Standard release — document',
    })
  })

  // Having no result is not the same as being a non-case: the alert level falls back to LOW, the
  // syndrome section stays, and the headline says that data is insufficient.
  it('nothing known', () => {
    const written = report()
    expect(written.ids).toEqual([
      'executive_summary',
      'syndrome_classification',
      'data_quality',
      'algorithm_transparency',
    ])
    expect(written.summary).toMatchObject({
      headline: 'Insufficient data',
      top_diagnosis: null,
      alert_level: 'LOW',
    })
    // Catches an optional value that reached a template string without a fallback.
    expect(written.plain_text).not.toContain('undefined')
  })

  it('a suspected haemorrhagic fever with critical vital signs', () => {
    const present = ['fever', 'bleeding', 'vomiting']
    // A visited country may be a bare code or an object with a role; the mix covers both forms.
    // The bare code is reported as VISITED, as the travel lines below show.
    const visited = ['cd', { country_code: 'FR', travel_role: 'TRANSIT' }]
    const result = small.getEnhancedScoreResult(present, ['jaundice'], ['contact_dead_body'], visited, {
      temperature_c: 39,
      oxygen_saturation: 85,
    })
    const written = report(result, {
      present_symptoms: present,
      absent_symptoms: ['jaundice'],
      visited_countries: visited,
      exposures_yes: ['Touched a dead body'],
    })
    expect(written.ids).toEqual([
      'executive_summary',
      'ihr_notification',
      'triage_overrides',
      'syndrome_classification',
      'disease_1',
      'disease_2',
      'disease_3',
      'vital_signs',
      'travel_analysis',
      'exposure_profile',
      'recommended_actions',
      'data_quality',
      'algorithm_transparency',
    ])
    expect(written.alert_level).toBe('CRITICAL')
    // Each override is one bullet that holds four lines of text, so two bullets of four lines mean
    // that two overrides fired.
    expect(written.section('triage_overrides')!.bullets.map((text) => text.split('\n').length)).toEqual([
      4, 4,
    ])
    // Only the two country lines are compared. The transit country has no endemic disease in this
    // small base, so its line ends after the role.
    expect(written.section('travel_analysis')!.bullets.slice(1, 3)).toEqual([
      '  • cd (VISITED) → Endemic diseases: Cholera, Yellow fever, Ebola Virus Disease (EVD), Measles',
      '  • FR (TRANSIT)',
    ])
    expect(written.plain_text).not.toContain('undefined')
  })
})

// The first candidate has no record in the small base, so it gets no section, and the second keeps
// rank 2 instead of moving up. The comparison of #1 with #2 belongs to the first section and
// disappears with it.
it('a candidate without a record leaves its place empty', () => {
  const illness = candidate({ disease_id: 'acute_febrile_illness', name: 'Acute febrile illness' })
  const written = report({ top_diagnoses: [illness, candidate({ final_score: 30 })] })
  expect(written.ids.filter((id) => id.startsWith('disease_'))).toEqual(['disease_2'])
  expect(written.plain_text).not.toContain('WHY #1')
})

// From 4, 5, 19, 20, 12 and 11 the section keeps 5, 19 and 12: 4 is too low, 20 has reached the
// threshold, and 11 comes after the limit of three. The lines stay in input order and are not
// sorted by score. The common candidate scores 15, inside the range, but its tier keeps it out.
it('lists up to three grave diseases that stayed below the threshold', () => {
  const scored = [4, 5, 19, 20, 12, 11].map((final_score) =>
    candidate({ name: `Scored ${final_score}`, final_score, score_breakdown: { gate_score: -18 } }),
  )
  const common = candidate({ final_score: 15, priority_tier: 'tier_4_syndromic' })
  const lines = report({ all_reportable: [common, ...scored] }).section('ruled_out')!.bullets
  expect(lines.map((line) => line.split(':')[0])).toEqual([
    'Scored 5 [score',
    'Scored 19 [score',
    'Scored 12 [score',
  ])
  expect(lines[0]).toContain('Gate failed (-18 pts)')
})

// The percentages fit a catalogue of 83 symptoms: 24 of 83 is 28.9%, rounded to 29, and 25 of 83
// is 30.1%, rounded to 30. Likewise 49 gives 59 and 50 gives 60, so the rows straddle both limits.
// A catalogue of another size needs new rows.
it.each([
  [24, 'LOW DATA COMPLETENESS: Only ~29%', 'high'],
  [25, 'MODERATE DATA: ~30%', 'info'],
  [49, 'MODERATE DATA: ~59%', 'info'],
  [50, 'GOOD DATA COVERAGE: ~60%', 'info'],
])('%i assessed symptoms', (symptoms_count, text, level) => {
  const quality = report({ input_summary: { symptoms_count } }).section('data_quality')!
  expect(quality.level).toBe(level)
  expect(quality.bullets.join('\n')).toContain(text)
})

it('frames the plain text and stamps the report', () => {
  const written = report({ is_non_case: true }, { poe_code: 'POE-7', district_code: 'North' })
  const double = '═'.repeat(72)
  const single = '─'.repeat(72)
  const { title, body } = written.sections[0]!
  // In base 36 the fixed 0.5 is written "0.i"; without its first two characters and in upper case,
  // that leaves the single letter I.
  expect(written.report_id).toBe(`RPT-${moment.getTime()}-I`)
  // The last rule in the list opens the second section, so the first one must end with its body
  // and one empty line, with no bullets between.
  expect(
    written.plain_text.startsWith(
      [
        double,
        'ROR URA DISEASE INTELLIGENCE REPORT',
        'Generated: 2026-05-05T08:30:00.000Z',
        'POE: POE-7, North | Officer: N/A',
        double,
        '',
        single,
        title,
        single,
        body,
        '',
        single,
      ].join('\n'),
    ),
  ).toBe(true)
  // The empty line before the closing rule comes from the last section, and the text ends with a
  // newline.
  expect(written.plain_text.endsWith(`\n\n${double}\nEND OF REPORT\n${double}\n`)).toBe(true)
})

describe('the score of one disease', () => {
  it('stands term by term in two columns', () => {
    // The terms add up to the final score: 12 + 44 + 18 + 8 - 12 - 10 = 60. Vaccination and onset
    // are left out on purpose of this object, so their lines show the default of 0.
    const terms = {
      gate_score: 12,
      symptom_score: 44,
      exposure_score: 18,
      syndrome_bonus: 8,
      outbreak_bonus: 0,
      absent_hallmark_penalty: -12,
      contradiction_penalty: 0,
      override_boost: -10,
    }
    const { bullets } = buildDiseaseSection(
      1,
      candidate({ final_score: 60, score_breakdown: terms }),
      record('cholera'),
    )
    // The heading is found by its leading dashes, so lines added before the breakdown do not
    // disturb the test. The twelve lines after it are ten terms, the final score and the closing
    // empty line.
    const start = bullets.findIndex((line) => line.startsWith('──'))
    expect(bullets[start]).toHaveLength(53)
    expect(bullets.slice(start + 1, start + 13)).toEqual([
      'Gate Analysis:         +12 pts',
      'Symptom Contributions: +44 pts',
      'Exposure Signals:      +18 pts',
      'Syndrome Bonus:         +8 pts',
      'Outbreak Context:       0 pts',
      'Absent Hallmarks:       -12 pts',
      'Contradictions:         0 pts',
      'Triage Override Boost:  -10 pts',
      'Vaccination Modifier:   0 pts',
      'Onset Modifier:         0 pts',
      'FINAL (clamped 0–100): 60 pts',
      '',
    ])
  })

  // A gate score of zero is a result and carries a sign, +0. Where the breakdown has no gate score
  // at all, the line shows a bare 0.
  it('tells a forced gate from a missing one', () => {
    const gateLine = (score_breakdown: object) =>
      buildDiseaseSection(4, candidate({ score_breakdown }), record('cholera')).bullets.find((line) =>
        line.startsWith('Gate Analysis'),
      )
    expect(gateLine({ gate_score: 0 })).toBe('Gate Analysis:         +0 pts')
    expect(gateLine({ event_score: 50 })).toBe('Gate Analysis:         0 pts')
  })

  it('puts the strongest evidence first, for and against', () => {
    const { symptom_weights = {}, negative_weights = {} } = record('measles')
    // Reversing the ids keeps the input from already being in the expected order, so the order in
    // the output has to come from sorting.
    const present = [...Object.keys(symptom_weights), ...Object.keys(negative_weights)].reverse()
    const { bullets } = buildDiseaseSection(
      2,
      candidate({ name: 'Measles', matched_symptoms: Object.keys(symptom_weights) }),
      record('measles'),
      present,
    )
    // Takes the signed points out of the indented evidence lines; lines without them yield an
    // empty list, which flatMap drops.
    const points = bullets.flatMap((line) => /^ {2}• .*?([+-]\d+) pts\]/.exec(line)?.[1] ?? []).map(Number)
    // Supporting symptoms run from the largest weight down, then opposing ones from the most
    // negative up.
    const expected = [
      ...Object.values(symptom_weights).sort((a, b) => b - a),
      ...Object.values(negative_weights).sort((a, b) => a - b),
    ]
    expect(points).toEqual(expected)
  })

  it('counts a missing hallmark by its own penalty or the default', () => {
    // Passes no present symptoms and collects just the penalties printed for absent hallmarks.
    const penalties = (id: string, absent: string[]) =>
      buildDiseaseSection(2, candidate(), record(id), [], absent).bullets.flatMap(
        (line) => /ABSENT \[(-\d+) pts\]/.exec(line)?.[1] ?? [],
      )
    const { hallmarks = [], absent_hallmark_penalties = {} } = record('measles')
    const own = Object.keys(absent_hallmark_penalties)
    // An id that is not a hallmark adds no line, so only the record's own penalties remain, in the
    // order of the record.
    expect(penalties('measles', [...own, 'not_a_hallmark'])).toEqual(
      Object.values(absent_hallmark_penalties).map(String),
    )
    expect(hallmarks).toContain(own[0])
    // Of the two absent symptoms only one yields a penalty line, at -12.
    expect(penalties('ebola_virus_disease', ['bleeding', 'vomiting'])).toEqual(['-12'])
  })

  it.each([
    [20, 'This is a substantial margin'],
    [19, 'Moderate margin'],
    [10, 'Moderate margin'],
    [9, 'Narrow margin'],
  ])('a margin of %i', (margin, text) => {
    // Fever is a hallmark of both candidates and so does not tell them apart; only severe
    // dehydration is left as a discriminating factor.
    const first = candidate({ final_score: 60, matched_hallmarks: ['severe_dehydration', 'fever'] })
    const second = candidate({ final_score: 60 - margin, matched_hallmarks: ['fever'] })
    const { bullets } = buildDiseaseSection(1, first, record('cholera'), [], [], [], [], second)
    // The comparison closes the section, so its margin and factors are the last two lines.
    expect(bullets.at(-2)).toContain(`+${margin} pts. ${text}`)
    expect(bullets.at(-1)).toBe('  Primary discriminating factors: severe dehydration')
  })
})

// The leprosy text brings its own unit, months, and must not become "60 months days"; the measles
// text ends in days.
it('an incubation text that names its unit gets no second one', () => {
  expect(explainIncubation(record('leprosy'), [])[1]).toContain('(typical: 60 months)')
  expect(explainIncubation(record('measles'), [])[1]).toContain('(typical: 10-14 days)')
})

// One block stands for ten points, rounded to the nearest: 44 fills four blocks and 45 fills five.
it.each([
  [0, '░░░░░░░░░░ 0/100'],
  [44, '████░░░░░░ 44/100'],
  [45, '█████░░░░░ 45/100'],
  [100, '██████████ 100/100'],
])('the bar of %i', (score, bar) => expect(scoreBar(score)).toBe(bar))
