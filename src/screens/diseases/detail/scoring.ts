import { codeText } from '@/core/text'
import type { Gates, Points } from '@/intelligence/knowledge/knowledgeTypes'
import type { Tone } from '@/ui/tone'
import type { DiseaseEntry } from '../browserData'

export interface PointsEntry {
  code: string
  points: number
}

/** Equal points keep the record's order. */
export const byPoints = (points: Points | undefined, first: 'highest' | 'lowest'): PointsEntry[] =>
  entriesOf(points).sort((a, b) => (first === 'highest' ? b.points - a.points : a.points - b.points))

export const entriesOf = (points: Points | undefined): PointsEntry[] =>
  Object.entries(points ?? {}).map(([code, value]) => ({ code, points: value }))

/** The steps of the legend over the weights. */
function weightTone(weight: number): Tone {
  if (weight >= 35) return 'critical'
  if (weight >= 20) return 'warning'
  if (weight >= 14) return 'info'
  return weight >= 8 ? 'ok' : 'neutral'
}

export function weightRows(record: DiseaseEntry) {
  const rows = byPoints(record.symptom_weights, 'highest')
  const strongest = Math.max(1, rows[0]?.points ?? 1)
  return rows.map(({ code, points }) => ({
    code,
    points,
    share: points / strongest,
    tone: weightTone(points),
    isHallmark: record.hallmarks?.includes(code) ?? false,
  }))
}

const GATE_BLOCKS = [
  {
    list: 'required_all',
    icon: 'ALL',
    title: 'ALL REQUIRED',
    penalty: 'soft-fail −18 if any missing',
    tone: 'info',
  },
  {
    list: 'required_any',
    icon: 'ANY',
    title: 'ANY REQUIRED',
    penalty: 'soft-fail −18 if none present',
    tone: 'ok',
  },
  {
    list: 'hard_fail_if_absent',
    icon: '0',
    title: 'HARD FAIL IF ABSENT',
    penalty: 'confirmed absent → score = 0',
    tone: 'critical',
  },
] as const satisfies readonly { list: keyof Gates; tone: Tone; [text: string]: string }[]

export const gateBlocks = (gates: Gates | undefined) =>
  GATE_BLOCKS.map((block) => ({ ...block, symptoms: gates?.[block.list] ?? [] })).filter(
    ({ symptoms }) => symptoms.length > 0,
  )

/** "days_since_onset_7_to_17" reads 7–17, "days_since_onset_7_or_more" reads 7+ days. */
export const onsetPeriodLabel = (key: string): string =>
  codeText(key.replace('days_since_onset_', '').replace('_to_', '–').replace('_or_more', '+ days'))

export const pointsText = (points: number): string => `${points > 0 ? '+' : ''}${points} pts`
