import { codeText } from '@/core/text'
import { DISEASES } from '@/intelligence/diseases'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Explanation } from '@/ui/report/ExplainSheet.vue'
import type { CaseFigures } from '../figures/caseFigures'
import { percentOf, type Ranked } from '../figures/ranking'
import { RISK_LEVELS } from '../figures/caseFigures'

export interface SecondaryFigures extends CaseFigures {
  /** What the engine suspected first. */
  diseases: Ranked[]
}

const diseaseLabel = (code: string): string =>
  DISEASES.getDiseaseById(code, { includeLegacy: true })?.name || codeText(code)

export const riskShares = ({ risks, total }: CaseFigures) =>
  RISK_LEVELS.map((code) => ({ label: code, count: risks[code], pct: percentOf(risks[code], total) }))

type Row = { label: string; count: number; pct: number }
const withShare = (rows: readonly Row[]) => rows.map(({ label, count, pct }) => [label, count, `${pct}%`])
const named = (rows: readonly Ranked[], nameOf: (code: string) => string): Row[] =>
  rows.map(({ code, count, pct }) => ({ label: nameOf(code), count, pct }))

/** The ranked lists with the names that people read. */
export const syndromeRows = ({ syndromes }: SecondaryFigures) => named(syndromes, codeText)
export const diseaseRows = ({ diseases }: SecondaryFigures) => named(diseases, diseaseLabel)
export const originRows = ({ origins }: SecondaryFigures) => named(origins, codeText)

type Explained = Omit<Explanation, 'title'>

/** What stands behind each card. */
export const explain = (figures: SecondaryFigures) =>
  ({
    funnel: {
      what: 'Each stage shows how many cases reached it. Drop-off is the number of cases that did not advance to the next stage.',
      how: 'A wide top with a narrow bottom is normal at the start of a period. Persistent narrowing between Opened → In progress means cases are stalling at intake.',
      action:
        "If 'Closed' is much smaller than 'Dispositioned', supervisors should follow up on cases stuck in DISPOSITIONED state.",
      columns: ['Stage', 'Count', '% of opened'],
      rows: withShare(figures.stages),
      source: 'Filtered secondary_screenings.case_status.',
    },
    days: {
      what: 'Per-day count of secondary cases opened. Coloured by risk level when a disposition has been recorded.',
      how: 'A surge of HIGH/CRITICAL on consecutive days = early outbreak signal. Sustained low/medium with steady total = endemic baseline.',
      action:
        '≥ 3 HIGH/CRITICAL on the same day → escalate to district + PHEOC + national IHR NFP within 24 hours.',
      columns: ['Date', 'Total cases', 'High/Critical'],
      rows: figures.days.map(({ date, total, severe }) => [date, total, severe]),
      source: 'Filtered secondary_screenings; date from opened_at.',
    },
    times: {
      what: 'Histogram of how long cases stay in the lane before being dispositioned (or closed).',
      how: 'A long right-tail (cases > 24h) means clinical decisions are getting delayed. Tight clustering under 4h means the lane is performing well.',
      action:
        'If median TTD exceeds 4 hours, audit your secondary lane staffing and IHR Annex 2 SOP adherence.',
      columns: ['Bucket', 'Cases'],
      rows: figures.buckets.map(({ label, count }) => [label, count]),
      source: 'opened_at → dispositioned_at (or closed_at fallback) on filtered secondary cases.',
    },
    risks: {
      what: 'Cases grouped by the risk level recorded on disposition (LOW / MEDIUM / HIGH / CRITICAL).',
      how: 'A healthy POE under endemic conditions sits mostly in LOW/MEDIUM. A growing HIGH/CRITICAL share is your earliest outbreak signal.',
      action:
        'If HIGH+CRITICAL exceeds 20 % over a sustained week, brief the supervisor and pre-position isolation capacity.',
      columns: ['Risk level', 'Cases', '% of cases'],
      rows: withShare(riskShares(figures)),
      source: 'Filtered secondary_screenings.risk_level.',
    },
    dispositions: {
      what: 'What ultimately happened to each case after secondary assessment.',
      how: "High 'Released — no concern' = primary screening filtering well. High 'Isolated/admitted' = real public-health pressure on the POE.",
      action:
        "A spike in 'Referred to health facility' for a single syndrome should trigger a cluster review.",
      columns: ['Disposition', 'Cases', '% of cases'],
      rows: withShare(figures.dispositions),
      source: 'Filtered secondary_screenings.final_disposition.',
    },
    syndromes: {
      what: 'Cases grouped by the WHO/IDSR syndrome category recorded by the secondary officer.',
      how: 'The dominant syndrome is your main public-health pressure for this period. AWD/Bloody-diarrhea = food/water safety; ILI/SARI = respiratory clusters; VHF = maximum-priority outbreak response.',
      action:
        'Any single VHF case requires immediate notification to WHO via the IHR National Focal Point within 24 hours.',
      columns: ['Syndrome', 'Cases', '% of cases'],
      rows: withShare(syndromeRows(figures)),
      source: 'Filtered secondary_screenings.syndrome_classification.',
    },
    diseases: {
      what: 'Each case stamps a top-ranked disease via the intelligence engine. This card shows how often each disease was the #1 candidate.',
      how: 'Repetition of the same #1 disease across many cases indicates an active cluster. New diseases emerging mid-period should trigger surveillance review.',
      action:
        'Cluster of any IHR Annex 2 always-notifiable disease (Ebola, Marburg, plague, smallpox) → immediate national + WHO notification.',
      columns: ['Disease', 'Cases', '% of cases'],
      rows: withShare(diseaseRows(figures)),
      source: 'secondary_suspected_diseases joined to filtered cases (rank_order = 1).',
    },
    origins: {
      what: 'Country cases say they are travelling from. Drives endemic-zone correlation in the engine.',
      how: 'A spike from one country combined with a specific syndrome (e.g. DRC + RASH_FEVER) should be cross-checked against active outbreak alerts in that country.',
      action: 'Cross-reference with WHO Disease Outbreak News for the originating country.',
      columns: ['Country (ISO-2)', 'Cases', '% of cases'],
      rows: withShare(originRows(figures)),
      source: 'secondary_screenings.journey_start_country_code or traveler_nationality_country_code.',
    },
    poes: {
      what: "Caseload contributed by each POE in the country. 'HC' = HIGH+CRITICAL count for that POE.",
      how: 'A small POE with a disproportionately high HC count should be investigated — it may be the entry corridor for an outbreak.',
      action:
        'If one POE shows >5x the HC rate of similar-volume POEs, send a deployable surveillance team within 24 hours.',
      columns: ['POE', 'Cases', 'High/Critical', '% of national'],
      rows: figures.poes.map(({ code, count, marked, pct }) => [
        poeDisplayName(code),
        count,
        marked,
        `${pct}%`,
      ]),
      source: 'Filtered secondary_screenings.poe_code.',
    },
  }) satisfies Record<string, Explained>

/** Closes the printed report. */
export const METHOD =
  'Cases are captured via the secondary screening case-investigation form per WHO IHR 2005 Annex 2 / IDSR Technical Guidelines. Time-to-disposition is computed from `opened_at` to `dispositioned_at` (or `closed_at` if disposition not separately recorded). Tier-1 / Tier-2 classification reflects the IHR 2005 always-notifiable list and Annex 2 conditional list. All counts are filter-scoped per the parameters block above. Alerts raised are linked to the cases visible in this report.'
