import { resolveOwnCountryCode } from '@/core/deployment'
import type { PoeRecord } from '@/services/poe/bundle'
import type { ContactForm } from './contactForm'

export interface Choice {
  value: string
  label: string
}

const sorted = (choices: Choice[]) => choices.sort((a, b) => a.label.localeCompare(b.label))

/** One choice for each code. */
function choicesOf(
  poes: readonly PoeRecord[],
  codeOf: (poe: PoeRecord) => string,
  labelOf = codeOf,
): Choice[] {
  const choices = new Map<string, Choice>()
  for (const poe of poes) {
    const value = codeOf(poe)
    if (value && !choices.has(value)) choices.set(value, { value, label: labelOf(poe) })
  }
  return sorted([...choices.values()])
}

const regionOf = (poe: PoeRecord) => poe.admin_level_1 || poe.province

/** District names are written with or without the word itself. */
const normaliseDistrictName = (name: string): string =>
  name
    .toLowerCase()
    .trim()
    .replace(/\s+district$/, '')
    .replace(/^district\s+/, '')
    .trim()

type Place = Pick<ContactForm, 'country_code' | 'province_code' | 'district_code'>

/** The districts of the form's country and region; of the managed ones only, where the user manages some. */
export function districtChoices(
  poes: readonly PoeRecord[],
  place: Place,
  managed: ReadonlySet<string> | null,
): Choice[] {
  if (!place.country_code) return []
  return choicesOf(
    poes.filter(
      (poe) =>
        poe.country === place.country_code &&
        (!place.province_code || regionOf(poe) === place.province_code) &&
        (!managed?.size || managed.has(normaliseDistrictName(poe.district ?? ''))),
    ),
    (poe) => poe.district,
  )
}

const isNamed = (poe: PoeRecord) => Boolean(poe.poe_name) && poe.poe_name !== poe.poe_code

export const poeChoices = (poes: readonly PoeRecord[], place: Place): Choice[] =>
  place.country_code && place.district_code
    ? choicesOf(
        poes.filter((poe) => poe.country === place.country_code && poe.district === place.district_code),
        (poe) => poe.poe_code,
        (poe) => (isNamed(poe) ? `${poe.poe_name} (${poe.poe_code})` : poe.poe_code),
      )
    : []

/** Every point of entry of a country, for those who answer for all of it. */
export const countryPoeChoices = (poes: readonly PoeRecord[], country: string): Choice[] =>
  country
    ? choicesOf(
        poes.filter((poe) => poe.country === country),
        (poe) => poe.poe_code,
        (poe) => [isNamed(poe) ? poe.poe_name : poe.poe_code, poe.district].filter(Boolean).join(' · '),
      )
    : []

/** The region of a place, by its first point of entry. */
export function regionOfPlace(poes: readonly PoeRecord[], country: string, district: string): string {
  const poe = poes.find((each) => each.country === country && (!district || each.district === district))
  return poe?.admin_level_1 ?? ''
}

/** The region in which an officer's managed districts lie. */
export const regionOfDistricts = (
  poes: readonly PoeRecord[],
  country: string,
  managed: ReadonlySet<string>,
): string =>
  poes.find((poe) => poe.country === country && managed.has(normaliseDistrictName(poe.district ?? '')))
    ?.admin_level_1 ?? ''

/** The country as the points of entry write it; nobody could be attached to any other. */
export const countryOfPoes = (poes: readonly PoeRecord[]): string =>
  poes[0]?.country || resolveOwnCountryCode()
