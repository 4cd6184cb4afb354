/** What a colour says. Always together with a word. */
export type Tone = 'critical' | 'high' | 'warning' | 'ok' | 'info' | 'neutral'

/** The colour of a bar: a tone, or one of the chart's own in tokens.css. */
export type BarTone = Tone | 'signal' | 'chart' | `risk-${'low' | 'medium' | 'high' | 'critical'}`
