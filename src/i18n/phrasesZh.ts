/**
 * A frozen record with no keys, so lookups find no translation.
 */
export const PHRASES_ZH: Readonly<Record<string, string>> = Object.freeze({})
