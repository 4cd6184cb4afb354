import { printedChart, type ChartSurface } from '@/ui/chart/charts'
import { createReport, type BarRow } from '@/ui/report/reportDocument'
import type { CaseFilters } from '../figures/caseFigures'
import { noteMissing, printedPoe, reportFileName, reportHead, type Loaded } from '../reportHead'
import {
  diseaseRows,
  METHOD,
  originRows,
  riskShares,
  syndromeRows,
  type SecondaryFigures,
} from './secondaryTexts'

/** The first one just fits on the first page. */
const CHART_HEIGHT = 148
const WITH_CAPTION = CHART_HEIGHT + 22

type Draw = (surface: ChartSurface) => void

const bars = (rows: readonly { label: string; count: number; pct: number }[]): BarRow[] =>
  rows.map(({ label, count, pct }) => ({ label, value: count, pct }))

export async function printSecondaryReport(
  figures: SecondaryFigures,
  filters: Required<CaseFilters>,
  loaded: Loaded,
  charts: { days: Draw; times: Draw },
): Promise<void> {
  const { total, statuses, risks, rate } = figures
  const counted = `${total} of ${loaded.count}`
  const head = reportHead({
    title: 'Secondary Screening Report',
    subtitle: 'Clinical case investigation analytics - WHO IHR Annex 2',
    what: `Secondary case investigation summary - ${counted} cases`,
    period: filters.period,
    poe: filters.poe,
    filters: [
      ['Case status', filters.case_status || 'All'],
      ['Risk level', filters.risk_level || 'All'],
      ['Cases', counted],
    ],
  })
  const report = await createReport(head)
  noteMissing(report, loaded.remarks)
  /** A short list and its heading share a page; nothing when it is empty. */
  function listed(title: string, rows: BarRow[], accent?: 'accent' | 'bad'): void {
    if (!rows.length) return
    report.section(title, rows.length * 18 + 4)
    report.barList(rows, { accent })
  }

  report.section('Key indicators')
  report.kpiGrid([
    { label: 'Cases opened', value: total },
    {
      label: 'Dispositioned',
      value: statuses.DISPOSITIONED,
      accent: 'accent',
      sublabel: `${rate}% of total`,
    },
    { label: 'Closed', value: statuses.CLOSED, accent: 'good' },
    { label: 'High risk', value: risks.HIGH, accent: 'warn' },
    { label: 'Critical', value: risks.CRITICAL, accent: 'bad' },
    { label: 'Median TTD', value: figures.medianTime, sublabel: 'time to disposition' },
  ])
  listed('Case lifecycle funnel', bars(figures.stages))
  report.section('Daily caseload — last 14 days', WITH_CAPTION)
  await report.embedChart(printedChart(charts.days, CHART_HEIGHT), {
    caption: 'Stacked by risk level. Red dot marks days with ≥3 high-risk cases.',
  })
  report.section('Time-to-disposition distribution', WITH_CAPTION)
  await report.embedChart(printedChart(charts.times, CHART_HEIGHT), {
    caption: 'Distribution of resolution latency from open to disposition.',
  })
  listed('Risk distribution', bars(riskShares(figures)))
  listed('Final disposition', bars(figures.dispositions))
  listed('Syndromic classification', bars(syndromeRows(figures)))
  listed('Top suspected diseases', bars(diseaseRows(figures)), 'bad')
  listed('Travel-origin countries', bars(originRows(figures)))
  if (head.scope.level === 'NATIONAL' && figures.poes.length > 1) {
    report.section('Per-POE caseload', 48)
    report.table(
      figures.poes.map(({ code, count, marked, pct }) => [printedPoe(code), count, marked, `${pct}%`]),
      { headers: ['POE', 'Cases', 'High/Critical', 'Share'], columnWidths: [240, 80, 100, 80] },
    )
  }
  report.section('Methodology note', 80)
  report.note(METHOD)
  await report.save(reportFileName('secondary-screening-report', head.scope.label ?? ''))
}
