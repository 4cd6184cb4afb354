import { printedChart, type ChartSurface } from '@/ui/chart/charts'
import { createReport } from '@/ui/report/reportDocument'
import type { ScreeningFigures, ScreeningFilters } from '../figures/screeningFigures'
import { noteMissing, printedPoe, reportFileName, reportHead, type Loaded } from '../reportHead'
import { symptomLabel } from '../words'
import { METHOD, stagesOf } from './primaryTexts'

const SYMPTOM_CHOICES: Readonly<Record<string, string>> = { 1: 'Symptomatic', 0: 'Asymptomatic' }
/** The first one just fits on the first page. */
const CHART_HEIGHT = 148
const WITH_CAPTION = CHART_HEIGHT + 22

type Draw = (surface: ChartSurface) => void

export async function printPrimaryReport(
  figures: ScreeningFigures,
  filters: Required<ScreeningFilters>,
  loaded: Loaded,
  charts: { hours: Draw; days: Draw },
): Promise<void> {
  const { total, symptomatic, rate } = figures
  const records = `${total} of ${loaded.count}`
  const head = reportHead({
    title: 'Primary Screening Report',
    subtitle: 'Real-time POE health surveillance - WHO IHR 2005 Article 23',
    what: `Primary screening surveillance summary - ${records} records`,
    period: filters.period,
    poe: filters.poe,
    filters: [
      ['Direction', filters.direction || 'All'],
      ['Symptoms', SYMPTOM_CHOICES[filters.symptoms] ?? 'All'],
      ['Gender', filters.gender || 'All'],
      ['Records', records],
    ],
  })
  const report = await createReport(head)
  noteMissing(report, loaded.remarks)
  report.section('Key indicators')
  report.kpiGrid([
    { label: 'Travellers screened', value: total },
    { label: 'Symptomatic', value: symptomatic, accent: 'warn', sublabel: `${rate}% of total` },
    { label: 'Asymptomatic', value: figures.asymptomatic, accent: 'good' },
    { label: 'Fever ≥ 38.5°C', value: figures.febrile, accent: 'bad' },
    { label: 'Auto-referred', value: symptomatic, accent: 'accent' },
    { label: 'Peak hour', value: figures.peakHour, sublabel: `${figures.peakHourCount} screenings` },
  ])
  report.section('Surveillance funnel')
  report.barList(stagesOf(figures).map(({ label, count, pct }) => ({ label, value: count, pct })))
  report.section('Hourly throughput', WITH_CAPTION)
  await report.embedChart(printedChart(charts.hours, CHART_HEIGHT), {
    caption: 'Screenings per hour of day. Brown overlay = symptomatic.',
  })
  report.section('Daily volume — last 14 days', WITH_CAPTION)
  await report.embedChart(printedChart(charts.days, CHART_HEIGHT), {
    caption: 'Daily total. Red overlay = febrile (≥ 38.5°C).',
  })
  if (figures.symptoms.length) {
    report.section('Symptom prevalence', figures.symptoms.length * 18 + 4)
    report.barList(
      figures.symptoms.map(({ code, count, pct }) => ({ label: symptomLabel(code), value: count, pct })),
      { accent: 'warn' },
    )
  }
  if (head.scope.level === 'NATIONAL' && figures.poes.length > 1) {
    report.section('Per-POE breakdown', 48)
    report.table(
      figures.poes.map(({ code, count, marked, pct }) => [printedPoe(code), count, marked, `${pct}%`]),
      { headers: ['POE', 'Total', 'Symptomatic', 'Share'], columnWidths: [240, 80, 100, 80] },
    )
  }
  report.section('Methodology note', 80)
  report.note(METHOD)
  await report.save(reportFileName('primary-screening-report', head.scope.label ?? ''))
}
