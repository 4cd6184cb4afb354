/*
 * Turns codes and numbers into the wording that the report sections print. The lookups fall back
 * to the code itself or to a text made from it, so an unlisted value still shows up in the report.
 * The layout helpers draw the score bar and align values in a column.
 */
import { codeText } from '@/core/text'
import { getByCode } from '../../exposures/exposureCatalogue'

const COUNTRY_NAMES = new Map([
  ['CD', 'Democratic Republic of Congo'],
  ['GN', 'Guinea'],
  ['SL', 'Sierra Leone'],
  ['KE', 'Kenya'],
  ['TZ', 'Tanzania'],
  ['CF', 'Central African Republic'],
  ['QH', 'Sorvath'],
  ['CI', "Côte d'Ivoire"],
  ['AO', 'Angola'],
  ['ZW', 'Zimbabwe'],
  ['BD', 'Bangladesh'],
  ['PK', 'Pakistan'],
  ['SA', 'Saudi Arabia'],
  ['HT', 'Haiti'],
  ['ID', 'Indonesia'],
  ['TH', 'Thailand'],
  ['KH', 'Cambodia'],
  ['LK', 'Sri Lanka'],
  ['YE', 'Yemen'],
  ['QT', 'Dornesa'],
  ['LR', 'Liberia'],
  ['NG', 'Nigeria'],
  ['ET', 'Ethiopia'],
  ['SS', 'South Sudan'],
  ['QB', 'Ibrelia'],
  ['GH', 'Ghana'],
  ['CM', 'Cameroon'],
  ['MZ', 'Mozambique'],
  ['QL', 'Quelari'],
  ['IN', 'India'],
  ['AF', 'Afghanistan'],
  ['AE', 'United Arab Emirates'],
  ['PH', 'Philippines'],
  ['VN', 'Vietnam'],
  ['MM', 'Myanmar'],
  ['NP', 'Nepal'],
  ['SD', 'Sudan'],
  ['SO', 'Somalia'],
])

const TIER_LABELS = new Map([
  ['tier_1_ihr_critical', 'IHR Tier 1 — Always Notifiable (PHEIC by definition)'],
  ['tier_2_ihr_annex2', 'IHR Tier 2 — Annex 2 Epidemic-Prone Disease'],
  ['tier_2_ihr_equivalent', 'IHR Equivalent — WHO AFRO Priority Disease'],
  ['tier_3_who_notifiable', 'WHO Notifiable Disease (national reporting required)'],
  ['tier_4_syndromic', 'Syndromic Differential (common travel-related illness)'],
])

/**
 * The lookup is exact, so 'KE' gives Kenya while 'ke' comes back unchanged. A null or undefined
 * code gives an empty string.
 */
export const countryName = (code: string | null | undefined): string =>
  COUNTRY_NAMES.get(code ?? '') ?? code ?? ''

export const tierLabel = (tier: string): string => TIER_LABELS.get(tier) ?? tier

export const exposureLabel = (code: string | null | undefined): string =>
  getByCode(code)?.label ?? codeText(code).toLowerCase()

/** 20 cells for 100 points. */
export function scoreBar(score: number): string {
  // A score of 47 gives 9.4, so 9 full and 11 empty cells. Scores must stay within 0 to 100: at
  // 110 the full count is 22, and repeat throws a RangeError for the −2 empty cells.
  const full = Math.round((score * 20) / 100)
  return `${'█'.repeat(full)}${'░'.repeat(20 - full)} ${score}/100`
}

/** An indented line whose value begins in the given column. */
export const columnRow = (label: string, column: number, value: string): string =>
  `  ${label}`.padEnd(column - 1) + value

/**
 * Only a count of exactly 1 takes the singular, so 0 reads "0 countries".
 */
export const countries = (count: number): string => `${count} countr${count === 1 ? 'y' : 'ies'}`
