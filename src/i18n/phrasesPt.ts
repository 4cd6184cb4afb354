/**
 * An empty record without entries, frozen against additions at run time.
 */
export const PHRASES_PT: Readonly<Record<string, string>> = Object.freeze({})
