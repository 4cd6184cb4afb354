import type { TargetLang } from '../languages'

/**
 * Translations by the English phrase exactly as the screens pass it. A phrase that lacks a language is
 * translated online there.
 */
export type Phrases = Readonly<Record<string, Partial<Record<TargetLang, string>>>>
