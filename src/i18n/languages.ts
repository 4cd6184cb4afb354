/** The languages that an officer can choose, in the order in which they are offered. */
export const SUPPORTED_LANGS = Object.freeze(['en', 'fr', 'pt'] as const)
export type DisplayLang = (typeof SUPPORTED_LANGS)[number]

export const LANG_LABELS: Readonly<Record<DisplayLang, string>> = Object.freeze({
  en: 'EN',
  fr: 'FR',
  pt: 'PT',
})

export const LANG_NAMES: Readonly<Record<DisplayLang, string>> = Object.freeze({
  en: 'English',
  fr: 'Français',
  pt: 'Português',
})

export const isDisplayLang = (lang: unknown): lang is DisplayLang =>
  (SUPPORTED_LANGS as readonly unknown[]).includes(lang)

/** The languages into which phrases are translated. Chinese serves travellers only, never the interface. */
export const TARGET_LANGS = Object.freeze(['fr', 'pt', 'zh'] as const)
export type TargetLang = (typeof TARGET_LANGS)[number]

export const isTargetLang = (lang: unknown): lang is TargetLang =>
  (TARGET_LANGS as readonly unknown[]).includes(lang)
