/** What a colour says. Always together with a word. */
export type Tone = 'critical' | 'high' | 'warning' | 'ok' | 'info' | 'neutral'

const RISK_TONES: Readonly<Record<string, Tone>> = {
  CRITICAL: 'critical',
  HIGH: 'high',
  MEDIUM: 'warning',
  LOW: 'ok',
}

/** How grave a case, an alert or a referral is; neutral while nobody has said. */
export const riskTone = (risk: string | null | undefined): Tone => RISK_TONES[risk ?? ''] ?? 'neutral'

/** The colour of a bar: a tone, or one of the chart's own in tokens.css. */
export type BarTone = Tone | 'signal' | 'chart' | `risk-${'low' | 'medium' | 'high' | 'critical'}`
