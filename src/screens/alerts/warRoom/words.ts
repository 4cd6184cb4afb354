import type { Tone } from '@/ui/tone'

/** Red is kept for danger to people, so an open alert is amber. */
const STATUS_TONES: Readonly<Record<string, Tone>> = { OPEN: 'warning', ACKNOWLEDGED: 'info', CLOSED: 'ok' }
const RISK_TONES: Readonly<Record<string, Tone>> = {
  CRITICAL: 'critical',
  HIGH: 'high',
  MEDIUM: 'warning',
  LOW: 'ok',
}

export const statusTone = (status: string | null | undefined): Tone => STATUS_TONES[status ?? ''] ?? 'neutral'
export const riskTone = (risk: string | null | undefined): Tone => RISK_TONES[risk ?? ''] ?? 'neutral'

/** A confidence in whole percent, from a share of 1 or a percentage. */
export function confidencePercent(value: unknown): number {
  const confidence = Number(value)
  if (!Number.isFinite(confidence)) return 0
  return Math.round(confidence <= 1 ? confidence * 100 : confidence)
}
