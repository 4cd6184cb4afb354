/** What a colour says. Always together with a word. */
export type Tone = 'critical' | 'high' | 'warning' | 'ok' | 'info' | 'neutral'
