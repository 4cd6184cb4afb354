import type { BarTone } from '@/ui/tone'
import { RISK_LEVELS, type CaseFigures } from '../figures/caseFigures'
import { percentOf } from '../figures/ranking'

const LABELS = { LOW: 'Low', MEDIUM: 'Medium', HIGH: 'High', CRITICAL: 'Critical' } as const

/** The cases by risk, the lowest first. */
export const riskRows = ({ risks, total }: Pick<CaseFigures, 'risks' | 'total'>) =>
  RISK_LEVELS.map((code) => ({
    code,
    label: LABELS[code],
    count: risks[code],
    pct: percentOf(risks[code], total),
    tone: `risk-${code.toLowerCase()}` as BarTone,
  }))
