/* The updater belongs to the native shell: its answers and events are taken apart here with care. */

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  value !== null && typeof value === 'object' && !Array.isArray(value)

export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

/** A text that says something, else null. */
export const textOf = (value: unknown): string | null =>
  value == null || value === '' || typeof value === 'object' ? null : String(value)

/** The bundle that an answer or event speaks of: a member of its own, or the fields themselves. */
export const bundleOf = (value: unknown): Record<string, unknown> => {
  const record = recordOf(value)
  return isRecord(record.bundle) ? record.bundle : record
}
