import { codeText } from '@/core/text'
import { t } from '@/i18n/displayLanguage'
import { factorWeightText, type DiseaseDetail } from './diseaseDetail'

/** A part of a disease's score: what it was given for, its points, and how it compares with the heaviest. */
export interface ScoreFactor {
  name: string
  points: string
  share: number
  isAgainst: boolean
}

const HEAVIEST = 30

const factor = (code: string, points: string): ScoreFactor => {
  const count = Number(points)
  return {
    name: codeText(code),
    points: count < 0 ? points : `+${points}`,
    share: Math.min(1, Math.abs(count) / HEAVIEST) || 0,
    isAgainst: count < 0,
  }
}

export function scoreFactors(detail: DiseaseDetail): { title: string; factors: ScoreFactor[] }[] {
  const { matched_symptoms, matched_exposures, matched_hallmarks, score_breakdown } = detail
  const weighed = (kind: 'symptom' | 'exposure', codes: readonly string[]) =>
    codes.map((code) => factor(code, factorWeightText(kind, code, detail)))
  // A modifier of 0 was not applied.
  const modifiers = Object.entries(score_breakdown ?? {}).filter(([, points]) => points)
  return [
    {
      title: `${t('Matched symptoms')} (${matched_symptoms.length})`,
      factors: weighed('symptom', matched_symptoms),
    },
    {
      title: `${t('Matched exposures')} (${matched_exposures.length})`,
      factors: weighed('exposure', matched_exposures),
    },
    {
      title: `${t('Hallmark signs')} (${matched_hallmarks.length})`,
      factors: matched_hallmarks.map((code) => ({
        name: codeText(code),
        points: t('hallmark'),
        share: 1,
        isAgainst: false,
      })),
    },
    { title: t('Modifiers'), factors: modifiers.map(([code, points]) => factor(code, String(points))) },
  ].filter(({ factors }) => factors.length)
}
