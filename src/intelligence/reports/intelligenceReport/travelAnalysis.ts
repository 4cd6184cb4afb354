/*
 * Describes the traveller's declared countries and the diseases that gained points from them. Each
 * visit is matched against the endemic lists of the disease catalogue, while the boosted diseases
 * are taken from the engine's result. The two blocks are therefore independent, and the section
 * appears if either has content.
 */
import { visitedCode } from '../../engine/lib'
import type { VisitedCountry } from '../../engine/engineTypes'
import { profileOf } from '../reportInputs'
import { diseaseLabel, type AuditedCase, type SectionBuilder } from './auditedCase'
import { spelledCode } from './reportText'

/**
 * A visit may be a bare string, which has no role and is shown as VISITED. Matching goes through
 * visitedCode, but the line prints the code as the caller spelled it.
 */
function visitLine({ diseases }: AuditedCase, visited: VisitedCountry): string {
  const role = (typeof visited !== 'string' && visited.travel_role) || 'VISITED'
  // At most five diseases are named, in catalogue order and not by risk, which keeps a line short
  // for countries with many matches.
  const endemic = diseases.diseases
    .filter((record) => record.endemic_countries?.includes(visitedCode(visited)))
    .slice(0, 5)
  const names = endemic.map(({ name }) => name).join(', ')
  // With no endemic match, names is an empty string and the arrow part vanishes, leaving for
  // example "KE (VISITED)".
  return `  • ${spelledCode(visited)} (${role})${names && ` → Endemic diseases: ${names}`}`
}

function outbreakContext({ diseases, result }: AuditedCase): string[] {
  const boosted = result.outbreak_context_used
  if (boosted.length === 0) return []
  // An id without a profile, or a profile without a bonus, falls back to the default of the
  // catalogue's formula, so each boosted disease shows a figure.
  const bonusOf = (id: string) =>
    profileOf(diseases, id)?.outbreak_bonus || diseases.engine.formula.outbreak_bonus_default
  return [
    '',
    `OUTBREAK CONTEXT ACTIVATED (${boosted.length} diseases):`,
    '  The ROR URA Intelligence Layer matched visited countries against the WHO/CDC/ECDC 2024 geographic endemic risk database. The following diseases received outbreak_bonus points because at least one visited country falls within their documented endemic zone:',
    ...boosted.map(
      (id) =>
        `  • ${diseaseLabel(diseases, id)} [+${bonusOf(id)} pts]: Country match against WHO-curated endemic country list (Diseases_intelligence §ENDEMIC_COUNTRIES).`,
    ),
    '',
    "IHR TRAVEL RISK FRAMEWORK: IHR 2005 Article 23(1)(a) authorises health measures at points of entry based on epidemiological information, including the traveller's origin. Geographic origin is a recognised primary risk stratifier in the ROR URA surveillance guidelines. The engine's 21-day lookback window matches the maximum incubation period of Ebola and Marburg virus disease.",
  ]
}

export const travelAnalysis: SectionBuilder = (audited) => {
  const visited = audited.context.visited_countries ?? []
  const boosted = audited.result.outbreak_context_used
  if (visited.length === 0 && boosted.length === 0) return null
  // Four or more boosted diseases make the level high; three still give medium.
  return {
    id: 'travel_analysis',
    title: '✈ TRAVEL HISTORY EPIDEMIOLOGICAL ANALYSIS',
    level: boosted.length > 3 ? 'high' : 'medium',
    body: "The travel history was cross-referenced against the intelligence layer's endemic-country database, compiled from WHO disease fact sheets, CDC Yellow Book 2024 and ECDC country risk assessments. A visit to an endemic country within a disease's maximum incubation window earns an outbreak_context bonus.",
    bullets: [
      'Countries visited / transited (declared by traveller):',
      ...visited.map((one) => visitLine(audited, one)),
      ...outbreakContext(audited),
    ],
  }
}
