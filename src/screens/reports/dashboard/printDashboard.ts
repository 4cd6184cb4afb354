import { printedChart, type ChartSurface } from '@/ui/chart/charts'
import { createReport } from '@/ui/report/reportDocument'
import type { CaseFigures } from '../figures/caseFigures'
import type { ScreeningFigures } from '../figures/screeningFigures'
import type { Remark } from '../data/missing'
import { noteMissing, reportFileName, reportHead } from '../reportHead'
import { riskRows } from './riskRows'

export interface DashboardFigures {
  screenings: ScreeningFigures
  cases: CaseFigures
}

/** The dashboard on paper. */
export async function printDashboard(
  { screenings, cases }: DashboardFigures,
  filters: { period: string; poe: string },
  remarks: readonly Remark[],
  drawDays: (surface: ChartSurface) => void,
): Promise<void> {
  const { total, symptomatic, rate, referred, febrile } = screenings
  const { statuses, risks } = cases
  const head = reportHead({
    title: 'Screening Intelligence',
    subtitle: 'Combined primary + secondary POE surveillance — WHO IHR 2005',
    what: `Combined screening intelligence - ${total} primary, ${cases.total} secondary`,
    ...filters,
    filters: [],
  })
  const report = await createReport(head)
  noteMissing(report, remarks)
  report.section('Overview')
  report.kpiGrid([
    { label: 'Travellers screened', value: total },
    { label: 'Symptomatic', value: symptomatic, accent: 'warn', sublabel: `${rate}% of total` },
    { label: 'Referred to secondary', value: referred, accent: 'accent' },
    { label: 'Secondary cases', value: cases.total, accent: 'accent' },
    { label: 'Active cases', value: statuses.OPEN + statuses.IN_PROGRESS },
    { label: 'High / critical', value: risks.HIGH + risks.CRITICAL, accent: 'bad' },
  ])
  report.section('Primary screening')
  report.kpiGrid([
    { label: 'Screened', value: total },
    { label: 'Symptomatic', value: symptomatic, accent: 'warn', sublabel: `${rate}%` },
    { label: 'Fever ≥ 38.5°C', value: febrile, accent: 'bad' },
    { label: 'Auto-referred', value: referred, accent: 'accent' },
  ])
  report.section('Daily volume — last 14 days', 122)
  await report.embedChart(printedChart(drawDays, 100), {
    caption: 'Daily primary screenings. Amber overlay = febrile (≥ 38.5°C).',
  })
  report.section('Secondary screening')
  report.kpiGrid([
    { label: 'Cases opened', value: cases.total },
    { label: 'In progress', value: statuses.IN_PROGRESS, accent: 'accent' },
    { label: 'Dispositioned', value: statuses.DISPOSITIONED },
    { label: 'Closed', value: statuses.CLOSED, accent: 'good' },
    { label: 'High risk', value: risks.HIGH, accent: 'warn' },
    { label: 'Critical', value: risks.CRITICAL, accent: 'bad' },
  ])
  if (cases.total) {
    report.section('Risk distribution', 76)
    report.barList(
      riskRows(cases).map(({ label, count, pct }) => ({ label, value: count, pct })),
      { accent: 'bad' },
    )
  }
  await report.save(reportFileName('screening-intelligence', head.scope.label ?? '', { seconds: false }))
}
