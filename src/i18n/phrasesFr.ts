/**
 * Holds no entries; being frozen, it throws on assignment in modules.
 */
export const PHRASES_FR: Readonly<Record<string, string>> = Object.freeze({})
