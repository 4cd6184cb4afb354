/*
 * Turns finished screening figures into the texts and table rows that explain the report's cards.
 * stagesOf lays the totals out as a funnel, and explain takes its rows for the funnel card while
 * it builds the other tables straight from the figures. Nothing is counted or filtered by
 * screening here, so each table shows the numbers it is handed, with hours that had no screening
 * left out and days without any kept. The rows are built on each call and do not follow later
 * changes; METHOD is fixed text.
 */
import type { Explanation } from '@/ui/report/ExplainSheet.vue'
import { symptomLabel } from '../words'
import { percentOf } from '../figures/ranking'
import type { ScreeningFigures } from '../figures/screeningFigures'

/** How many travellers reached each stage. Every symptomatic traveller is referred at capture. */
export function stagesOf({ total, symptomatic, febrile }: ScreeningFigures) {
  // The order matters, because each drop-off is taken against the entry before. The last entry
  // repeats the symptomatic count and does not read `referred`, so the second and fourth rows are
  // equal. Febrile is counted separately from symptoms: a traveller with a fever and no symptoms
  // is in it, so it is not a part of the row above. The limit in the label is only text; changing
  // it does not change who counts as febrile.
  const counts = [
    ['Total screened', total],
    ['Symptomatic', symptomatic],
    ['Febrile (≥ 38.5°C)', febrile],
    ['Referred to secondary', symptomatic],
  ] as const
  // Each share is of the total and not of the stage before, while the drop-off is the previous
  // count minus this one. With 200 screened, 40 symptomatic and 10 febrile the shares are 100, 20,
  // 5 and 20, and the drop-offs 0, 160, 30 and -30. A drop-off is thus negative where a stage has
  // more travellers than the one before it. The first stage has none before it and gets 0, and
  // with nobody screened all shares are 0.
  return counts.map(([label, count], at) => ({
    label,
    count,
    pct: percentOf(count, total),
    dropOff: at ? counts[at - 1]![1] - count : 0,
  }))
}

/**
 * The entries below carry no title, so the type leaves it out. They are checked against it with
 * `satisfies`, which reports a missing or misspelt field but keeps the exact card names, so asking
 * for a card that does not exist fails to compile.
 */
type Explained = Omit<Explanation, 'title'>

/** What stands behind each card. */
export const explain = (figures: ScreeningFigures) =>
  ({
    funnel: {
      what: 'Each row shows how many travellers reached that stage of the screening pipeline. The width of the bar is its share of the total screened.',
      how: "Read top→bottom. A wide bar at 'Total screened' that narrows sharply at 'Symptomatic' is normal. A narrow 'Referred' bar versus a wide 'Symptomatic' bar means referrals are not being filed.",
      action:
        "If 'Referred to secondary' is much smaller than 'Symptomatic', audit the auto-referral rule on the symptomatic capture path.",
      columns: ['Stage', 'Count', '% of total'],
      rows: stagesOf(figures).map(({ label, count, pct }) => [label, count, `${pct}%`]),
      source: 'Filtered primary_screenings (captured_at within selected period).',
    },
    hours: {
      what: 'Bars: total screenings per hour. Red overlay: symptomatic share within that hour.',
      how: 'Find the hours with the tallest total bars — those are your busiest. Hours where the red overlay is a large fraction of the bar are clinically high-risk windows.',
      action:
        'Schedule extra screeners for the busiest peak hours; brief the secondary lane in advance for hours showing high symptomatic share.',
      columns: ['Hour', 'Total screenings', 'Symptomatic'],
      rows: figures.hours
        .filter(({ total }) => total)
        .map(({ hour, total, symptomatic }) => [`${hour}:00`, total, symptomatic]),
      source: 'Filtered primary_screenings, hour from captured_at (device-local time).',
    },
    days: {
      what: "Per-day count of screenings. Red sub-bar shows how many of that day's travellers were febrile (≥ 38.5 °C).",
      how: 'A rising total trend means traffic is up. A rising febrile trend on roughly steady total traffic is an outbreak signal — investigate.',
      action:
        'If febrile cases double for two consecutive days, escalate to district / PHEOC even before formal alerts cross the threshold.',
      columns: ['Date', 'Total', 'Febrile (≥ 38.5°C)'],
      rows: figures.days.map(({ date, total, febrile }) => [date, total, febrile]),
      source: 'Filtered primary_screenings; date from captured_at.',
    },
    symptoms: {
      what: 'Each row is one of the broad symptom categories captured at primary screening, ranked by how many symptomatic travellers reported it.',
      how: "The top 1-3 rows are the dominant clinical pattern at this POE for the period. A surge in 'Respiratory' usually precedes ILI/SARI clusters; a surge in 'Gastrointestinal' precedes cholera/AWD outbreaks.",
      action:
        'If a single category jumps to >40 % of symptomatic travellers, alert the secondary lane to expect that cluster.',
      columns: ['Category', 'Count', '% of symptomatic'],
      rows: figures.symptoms.map(({ code, count, pct }) => [symptomLabel(code), count, `${pct}%`]),
      source: 'Filtered primary_screenings.quick_symptoms_json — only symptomatic captures contribute.',
    },
    genders: {
      what: 'Count of male vs female travellers screened in the filtered period.',
      how: 'A balanced split is expected at most border crossings. Pronounced skew may reflect specific traveller cohorts (e.g. labour migrants).',
      action:
        'No clinical action by itself — use this for resource planning (private screening rooms, female screener availability).',
      columns: ['Gender', 'Count'],
      rows: [
        ['Male', figures.male],
        ['Female', figures.female],
      ],
      source: 'Filtered primary_screenings.gender.',
    },
  }) satisfies Record<string, Explained>

/** Closes the printed report. */
export const METHOD =
  'All figures come from primary screening at points of entry under WHO IHR 2005 Article 23. The parameters at the top say what they cover. Under the Quelari national protocol every symptomatic traveller is referred automatically: a notification goes to a secondary screening officer, who assesses the traveller clinically. Times are local to the device. The report is generated offline-first from the records on the device and reflects the data as of the time stamp in its header.'
