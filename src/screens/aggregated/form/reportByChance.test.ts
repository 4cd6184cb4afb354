import { it } from 'vitest'
import { templatesOf } from '@server/domain/reportTemplates'
import { aggregatedOf } from '@server/resources/aggregated'
import { pause } from '@/testing/badDays'
import { enterScreen, playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'

const load = async () => ({
  ...(await import('@/db/operations')),
  ...(await import('@/frames/keepTyped')),
  ...(await import('@/sync/engine')),
  ...(await import('../templateCache')),
  ...(await import('./createReportForm')),
})
type ReportStage = Stage<Awaited<ReturnType<typeof load>>>

async function begin({ page, network, loseAnswer, server, chance, pick }: ReportStage): Promise<PlayedForm> {
  const templates = templatesOf(server.database)
  const daily = () =>
    [...templates.all()].find(({ template_code }) => template_code === 'DAILY_POE_TALLY_V1')!
  const enter = () =>
    enterScreen(() => {
      const report = page.createReportForm()
      const { values, isChanged, startedFrom } = report
      const name = () => values.template_id > 0 && `report ${values.template_id}`
      page.keepTyped(name, values, isChanged, startedFrom)
      return report
    })
  await page.syncPublishedTemplates()
  let report = enter()
  await report.open(daily().id)

  async function comeBack(): Promise<void> {
    report.leave()
    report = enter()
    await report.open(daily().id)
  }
  const count = (key: string) => () => void (report.values.answers[key] = pick(['', '0', '1', '2', '30']))
  return {
    shown() {
      const { period_start, period_end, notes, answers } = report.values
      const number = (key: string) => Number(answers[key])
      return {
        period_start: `${period_start} 00:00:00`,
        period_end: `${period_end} 23:59:59`,
        notes: notes || null,
        total_screened: number('total_screened'),
        total_male: number('total_male'),
        total_female: number('total_female'),
        // An emptied figure is none, not 0.
        template_values: report.columns.value
          .filter(({ column_key }) => answers[column_key] !== '')
          .map(({ column_key }) => ({ column_key })),
      }
    },
    entries: {
      'how many': count('total_screened'),
      'how many men': count('total_male'),
      'how many women': count('total_female'),
      notes: () => void (report.values.notes = pick(['', 'Rain', 'A bus from the coast'])),
      'a first day': () => void (report.values.period_start = pick(['2026-02-28', '2026-03-01'])),
    },
    others: {
      'leaves and comes back': comeBack,
      'is seen again': () => report.open(daily().id),
      'goes on': () => report.step.value < 4 && report.goOn(),
      'has another network': () => void (network.onLine = chance() < 0.6),
      'the template gets another name'() {
        server.database.write(templates.change({ ...daily(), template_name: `Tally ${chance()}` }))
      },
    },
    complete: () =>
      Object.assign(report.values.answers, { total_screened: '31', total_male: '30', total_female: '1' }),
    async save() {
      network.onLine = true
      loseAnswer()
      while (report.step.value < 4) await report.goOn()
      await report.goOn()
      await pause(300_000)
      await page.flushAll()
    },
    stored: async () =>
      (await page.dbGet('aggregated_submissions', report.saved.value!.client_uuid)) ?? undefined,
    arrived: () => aggregatedOf(server.database).where('client_uuid', report.saved.value!.client_uuid)[0],
  }
}

it.each(seeds(4))(
  'keeps what was entered of a report until it is on the server (seed %i)',
  (seed) => playForm(seed, { officer: 'poe_data_officer', load, begin }),
  60_000,
)
