/** What the case form notes for whoever looks into a case afterwards. */
export const log = (level: 'log' | 'warn' | 'error', message: string, detail: unknown = ''): void =>
  console[level](`[SecondaryScreening] ${message}`, detail)
