/*
 * Condenses a finished report into three plain texts: a one-paragraph summary, an SMS and a formal
 * IHR notification. Each function only reads the report case and joins ready values into a string,
 * so they can be called in any order. A report may have no top disease, and each text handles that
 * in its own way.
 */
import { countryName, tierLabel } from './labels'
import { exactYesCount, type ReportCase } from './reportCase'

/** The short texts that carry the report's outcome to people who will not read its sections. */

export function briefSummary(report: ReportCase): string {
  const { result, top, routing, present, absent, visitedCountries } = report
  const { syndrome, confidence } = result.syndrome
  // Parts that don't apply become falsy and are filtered out before joining, so they leave no
  // double space. Unknown symptoms are not counted: 4 present and 6 absent read as "10 symptoms
  // assessed".
  return [
    report.headline,
    top
      ? `Top clinical signal: ${top.name} (score ${top.final_score}/100, ${top.confidence_band ?? 'low'} confidence).`
      : 'No disease reached a reportable threshold.',
    syndrome && syndrome !== 'NONE' && `WHO syndrome classification: ${syndrome} (${confidence} confidence).`,
    result.ihr_risk.ihr_alert_required
      ? `IHR notification required. Route to: ${routing}.`
      : 'No IHR notification required at this time.',
    `Data quality: ${present.length + absent.length} symptoms assessed, ${visitedCountries.length} countries documented, ${exactYesCount(report)} risk exposures confirmed.`,
  ]
    .filter(Boolean)
    .join(' ')
}

export function smsAlert({ result, top, routing }: ReportCase): string {
  const text = result.is_non_case
    ? 'POE ALERT: Non-case. No infectious indicators. '
    : `POE ALERT: ${top?.name || 'Unknown'} suspected. Score: ${top?.final_score ?? 0}/100. Risk: ${result.ihr_risk.risk_level ?? 'UNK'}. Route: ${routing}. `
  // Cuts the text to 160 characters. The cut falls at the end, so a long disease name costs the
  // route first; the verdict stands at the front and survives.
  return text.slice(0, 160)
}

export function ihrNotification(report: ReportCase): string {
  const { result, top, poe, routing } = report
  // An empty string means that there is nothing to notify, either because no alert is required or
  // because no disease ranks first.
  if (!result.ihr_risk.ihr_alert_required || !top) return ''
  // With no visited country the join gives an empty string, which `||` below turns into "not
  // declared"; `??` would let it through.
  const visited = report.visitedCountries.map(({ country_code }) => countryName(country_code)).join(', ')
  return [
    'IHR EVENT NOTIFICATION — PRELIMINARY CLINICAL ASSESSMENT',
    `Date/Time: ${report.generated_at}`,
    `Point of Entry: ${poe}`,
    `Event Description: A traveller presenting at ${poe} has been assessed using the ROR-URA Clinical Decision Support System. The system has identified a ${top.confidence_band ?? 'low'}-confidence signal for ${top.name} (IHR category: ${top.ihr_category || tierLabel(top.priority_tier)}).`,
    `Clinical basis: ${report.symptomLabels(report.present)}`,
    `Epidemiological basis: Travel history — ${visited || 'not declared'}`,
    `IHR Risk Level: ${result.ihr_risk.risk_level ?? 'UNKNOWN'}`,
    `Routing Level: ${routing}`,
    `Algorithm Score: ${top.final_score}/100`,
    'This notification is generated as a preliminary clinical triage alert. Laboratory confirmation is required before definitive case classification. Action is required per IHR Article 6 and Annex 2.',
  ].join('\n')
}
