/** UTC text as all records carry it: "2026-03-01 10:00:00". */
export const timeText = (at: Date): string => at.toISOString().slice(0, 19).replace('T', ' ')

export const now = (): string => timeText(new Date())
