import { codeText, plural } from '@/core/text'
import {
  above,
  below,
  clinicalPicture,
  exposureWeight,
  type ClinicalPicture,
  type ScoredCase,
} from './clinicalPicture'

/* The register's own score of a case, from 0 to 100; the risk level that the case form sets is another matter. */

const SYNDROME_WEIGHTS: Readonly<Record<string, number>> = Object.freeze({
  VHF: 15,
  MENINGITIS: 10,
  NEUROLOGICAL: 9,
  SARI: 8,
  AWD: 7,
  BLOODY_DIARRHEA: 7,
  RASH_FEVER: 5,
  ILI: 4,
  JAUNDICE: 4,
  OTHER: 2,
  NONE: 0,
})

const syndromePoints = ({ syndrome }: ClinicalPicture) =>
  syndrome && Object.hasOwn(SYNDROME_WEIGHTS, syndrome) ? SYNDROME_WEIGHTS[syndrome]! : 0

/** The points of the first band that fits. */
const firstBand = (...bands: readonly (readonly [fits: boolean, points: number])[]): number =>
  bands.find(([fits]) => fits)?.[1] ?? 0

function temperaturePoints({ temperature }: ClinicalPicture): number {
  if (temperature === null) return 0
  return firstBand(
    [temperature >= 40, 20],
    [temperature >= 39, 16],
    [temperature >= 38.5, 12],
    [temperature >= 37.5, 6],
    [temperature < 35, 10],
  )
}

const vitalPoints = ({ oxygen, pulse, breaths, pressure }: ClinicalPicture): number =>
  firstBand([below(oxygen, 90), 15], [below(oxygen, 94), 8]) +
  firstBand(
    [above(pulse, 130) || below(pulse, 40), 8],
    [above(pulse, 120) || below(pulse, 50), 5],
    [above(pulse, 100), 2],
  ) +
  firstBand([above(breaths, 30) || below(breaths, 8), 8], [above(breaths, 24) || below(breaths, 12), 4]) +
  firstBand([below(pressure, 90), 6], [below(pressure, 100), 3])

const symptomPoints = ({ symptoms }: ClinicalPicture) => Math.min(symptoms.length * 2, 12)

/** What the traveller could not say counts for less. */
function exposurePoints({ positive, unknown }: ClinicalPicture): number {
  const sum = (weights: number[]) => weights.reduce((total, weight) => total + weight, 0)
  const uncertain = unknown.map((code) => Math.round(exposureWeight(code) * 0.3))
  return Math.min(sum(positive.map(exposureWeight)) + sum(uncertain), 16)
}

const emergencyPoints = ({ isEmergency }: ClinicalPicture) => (isEmergency ? 10 : 0)

export function computeCaseRiskScore(open: ScoredCase | null): number {
  if (!open) return 0
  const picture = clinicalPicture(open)
  const points = [
    temperaturePoints,
    vitalPoints,
    symptomPoints,
    exposurePoints,
    emergencyPoints,
    syndromePoints,
  ].reduce((sum, pointsOf) => sum + pointsOf(picture), 0)
  return Math.min(Math.round(points), 100)
}

const RED = '#D32F2F'
const ORANGE = '#F57C00'
const GREEN = '#388E3C'

/** From which score on which colour. */
export const SCORE_COLOURS = [
  [70, RED],
  [45, ORANGE],
  [20, '#F9A825'],
  [0, GREEN],
] as const

interface RiskFactor {
  label: string
  score: number
  max: number
  pct: number
  color: string
  note: string | null
}

function factor(
  [label, max, red, orange]: readonly [label: string, max: number, red: number, orange: number],
  score: number,
  note: string | null,
): RiskFactor {
  const color = score >= red ? RED : score >= orange ? ORANGE : GREEN
  return { label, score, max, pct: Math.round((score / max) * 100), color, note: note || null }
}

function temperatureNote({ temperature }: ClinicalPicture): string | null {
  if (temperature === null) return 'Not recorded'
  const degrees = `${temperature.toFixed(1)} C`
  if (temperature >= 39) return `High fever ${degrees}`
  if (temperature >= 38.5) return `Fever ${degrees}`
  if (temperature >= 37.5) return `Low-grade ${degrees}`
  return temperature < 35 ? `Hypothermia ${degrees}` : null
}

/** Counted on its own scale, so the factors need not add up to the score. */
function vitalFactor({ oxygen, pulse, breaths, pressure }: ClinicalPicture): RiskFactor {
  const parts = [
    { points: firstBand([below(oxygen, 90), 8], [below(oxygen, 94), 4]), note: `SpO2 ${oxygen}%` },
    { points: above(pulse, 120) || below(pulse, 50) ? 4 : 0, note: `Pulse ${pulse}` },
    { points: above(breaths, 30) || below(breaths, 8) ? 4 : 0, note: `RR ${breaths}` },
    { points: below(pressure, 90) ? 4 : 0, note: `BP ${pressure}` },
  ].filter(({ points }) => points)
  const score = parts.reduce((sum, { points }) => sum + points, 0)
  return factor(['Vital Signs', 15, 8, 4], Math.min(score, 15), parts.map(({ note }) => note).join(', '))
}

function exposureNote({ positive, unknown, highTier }: ClinicalPicture): string {
  const notes = []
  if (positive.length)
    notes.push(`${positive.length} positive${highTier.length ? ` (${highTier.length} high-tier)` : ''}`)
  if (unknown.length) notes.push(`${unknown.length} unknown (30% weight)`)
  return notes.join(', ')
}

export function caseRiskBreakdown(open: ScoredCase | null): RiskFactor[] {
  if (!open) return []
  const picture = clinicalPicture(open)
  const { symptoms, syndrome, isEmergency } = picture
  return [
    factor(['Temperature', 20, 12, 6], temperaturePoints(picture), temperatureNote(picture)),
    vitalFactor(picture),
    factor(
      ['Symptoms', 12, 8, 4],
      symptomPoints(picture),
      symptoms.length ? `${plural(symptoms.length, 'symptom')} present` : null,
    ),
    factor(['Exposure Risk', 16, 10, 5], exposurePoints(picture), exposureNote(picture)),
    factor(['Syndrome', 15, 10, 5], syndromePoints(picture), codeText(syndrome)),
    factor(
      ['Emergency Signs', 10, 10, 10],
      emergencyPoints(picture),
      isEmergency ? 'Present - immediate action required' : null,
    ),
  ]
}
