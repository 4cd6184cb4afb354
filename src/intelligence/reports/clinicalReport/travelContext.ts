/*
 * Builds the section on travel history. It lists which diseases are endemic in the visited
 * countries, which ones the engine gave an outbreak bonus, and what the direction of travel means
 * under the IHR. The endemic lists are worked out here from the disease records, whereas the bonus
 * list is taken from outbreak_context_used in the result. Without a visited country, a fixed note
 * about missing travel history takes the place of the travel paragraph.
 */
import { TRAVEL_MEDICINE_NETWORK } from '../references'
import { profileOf } from '../reportInputs'
import { countries, countryName } from './labels'
import type { ReportCase, SectionBuilder } from './reportCase'

/**
 * Shown when visitedCountries is empty, which covers both no travel and travel that was not
 * recorded.
 */
const NO_TRAVEL = `No travel history was declared or recorded. The outbreak_context bonus (14 to 25 additional points for each endemic disease) was therefore not applied. Travel history is one of the strongest epidemiological signals at a point of entry, as WHO AFRO IDSR data and the ${TRAVEL_MEDICINE_NETWORK} confirm. A thorough travel interview is strongly recommended for any symptomatic traveller.`

/**
 * The keys must match the direction exactly. One that is not listed is printed as it stands.
 */
const DIRECTIONS = new Map([
  [
    'ENTRY',
    "ENTRY traveller — travelling INTO the country. Under IHR Article 23(1)(a), health measures at entry are the primary preventive mechanism. Entry travellers from epidemic-prone regions are this system's core surveillance target.",
  ],
  [
    'EXIT',
    'EXIT traveller — departing the country. IHR Article 22(b) obliges States Parties to prevent spread through their points of exit. An ill traveller at exit is a risk to the destination and may be subject to measures under Article 23.',
  ],
  [
    'TRANSIT',
    'TRANSIT traveller — passing through the territory. Under IHR Annex 1B, transit points of entry must be able to apply health measures. Symptoms during transit are an important event, because exposure may have happened in several countries.',
  ],
])

/**
 * Gives one line for a country without endemic diseases and two for a country with some. A country
 * that was entered twice is reported twice.
 */
function visitLines({ diseases, visitedCountries }: ReportCase): string[] {
  const bonus = diseases.engine.formula.outbreak_bonus_default
  return visitedCountries.flatMap(({ country_code, travel_role }) => {
    const visit = `${countryName(country_code)} (${travel_role || 'VISITED'})`
    // The match uses the country code, not the printed name, so a country without an entry in
    // COUNTRY_NAMES can still find its diseases.
    const endemic = diseases.diseases.filter((record) =>
      record.endemic_countries?.includes(country_code ?? ''),
    )
    if (endemic.length === 0)
      return `  ${visit} — No diseases in the engine's endemic registry for this country. No outbreak bonus applied.`
    return [
      `  ${visit} — Endemic diseases: ${endemic.map(({ name }) => name).join(', ')}`,
      `     → ${endemic.length} disease(s) received the outbreak_context bonus in scoring because the traveller visited this country. Each eligible disease received +${bonus} points (or its disease-specific outbreak_bonus if higher).`,
    ]
  })
}

export const travelContext: SectionBuilder = (report) => {
  const { diseases, result, visitedCountries, direction, diseaseName } = report
  const travelled = visitedCountries.length > 0
  const boosted = result.outbreak_context_used
  // The || makes an outbreak_bonus of 0 fall back to the default, just like a missing one. With a
  // default of 14, a disease that sets 20 shows +20, and one that sets 0 or nothing shows +14.
  const bonusOf = (id: string) =>
    profileOf(diseases, id)?.outbreak_bonus || diseases.engine.formula.outbreak_bonus_default
  // With no visited country the bonus lines are held back, so they cannot contradict the note that
  // no bonus was applied.
  const bonuses = travelled ? boosted : []
  // The severity follows the number of boosted diseases: none is 'low', one to three are
  // 'moderate', and four or more are 'high'.
  return {
    id: 'travel_context',
    title: '4. TRAVEL & EPIDEMIOLOGICAL INTELLIGENCE',
    severity: boosted.length > 3 ? 'high' : boosted.length > 0 ? 'moderate' : 'low',
    icon: '🌍',
    paragraphs: [
      travelled
        ? `The traveller declared ${countries(visitedCountries.length)} visited in the epidemiologically relevant window. The engine applies a look-back window of 21 days by default: the longest incubation of Ebola and Marburg per WHO guidance, and the IHR standard for most Annex 2 diseases. Visited countries are cross-referenced against the endemic-country table, compiled from WHO, CDC Yellow Book 2024 and ECDC country risk assessments.`
        : NO_TRAVEL,
      ...(bonuses.length > 0
        ? [`DISEASES RECEIVING OUTBREAK BONUS from travel history (${bonuses.length} diseases):`]
        : []),
    ],
    bullets: [
      ...visitLines(report),
      ...bonuses.map((id) => `  + ${diseaseName(id)} received +${bonusOf(id)} pts outbreak bonus`),
      ...(direction
        ? [`\n  IHR TRAVELLER DIRECTION CONTEXT: ${DIRECTIONS.get(direction) ?? direction}`]
        : []),
    ],
  }
}
