import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type { AggregatedTemplate, CachedTemplate } from '@/db/aggregatedRecords'
import type { PrimaryScreening } from '@/db/recordTypes'
import { sendWaitingReports } from '@/sync/reportTransmission'
import { syncPublishedTemplates } from '../templateCache'
import { createReportForm } from './createReportForm'

const officer = { id: 7, country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
const template = (id: number, ...keys: string[]) =>
  ({
    id,
    country_code: 'QL',
    template_name: `Template ${id}`,
    status: 'PUBLISHED',
    columns: keys.map((column_key, at) => ({ id: at, column_key, data_type: 'INTEGER', is_enabled: 1 })),
  }) as unknown as AggregatedTemplate

const answer = vi.fn<(path: string) => Promise<Response>>()
const envelope = (data: unknown, status = 200) =>
  new Response(JSON.stringify({ success: status === 200, data }), { status })

beforeEach(async () => {
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(officer) })
  vi.stubGlobal('SERVER_URL', 'https://server.test/api')
  vi.stubGlobal('fetch', (path: string) => answer(path))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  answer.mockReset().mockRejectedValue(new TypeError('offline'))
  for (const { id } of await dbGetAll('aggregated_templates_cache'))
    await dbDelete('aggregated_templates_cache', id)
  for (const id of [1, 2])
    await dbPut('aggregated_templates_cache', template(id, 'total_screened') as CachedTemplate)
})

it('keeps what was typed when the same template is loaded again, and nothing of it for another', async () => {
  const form = createReportForm()
  expect(await form.open(1)).toBeNull()
  form.values.answers.total_screened = '40'
  await form.open(1)
  expect(form.values.answers.total_screened).toBe('40')

  let late: (answer: Response) => void = () => {}
  answer.mockImplementationOnce(() => new Promise((settle) => (late = settle)))
  const first = form.open(1)
  await vi.waitFor(() => expect(answer).toHaveBeenCalledTimes(3))
  await form.open(2)
  late(envelope({ template: template(1), columns: template(1, 'deaths').columns }))
  await first
  expect(form.template.value?.template_name).toBe('Template 2')
  expect(form.values.answers).toEqual({ total_screened: '0' })
  expect(form.isChanged()).toBe(false)
})

it('proposes the new day after a night, unless the report was begun before', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T20:00:00Z') })
  const [untouched, begun] = [createReportForm(), createReportForm()]
  for (const form of [untouched, begun]) await form.open(1)
  begun.values.answers.total_screened = '40'
  vi.setSystemTime(new Date('2026-03-02T06:00:00Z'))
  for (const form of [untouched, begun]) form.followDay()
  vi.useRealTimers()
  expect([untouched, begun].map(({ values }) => [values.period_start, values.period_end])).toEqual([
    ['2026-03-02', '2026-03-02'],
    ['2026-03-01', '2026-03-01'],
  ])
})

it('says why a template cannot be filled, but believes only the server that it was retired', async () => {
  const form = createReportForm()
  expect(await form.open(Number('abc'))).toBe('invalid')
  expect(await form.open(9)).toBe('unavailable')
  answer.mockResolvedValueOnce(new Response('<h1>Welcome to the airport</h1>', { status: 404 }))
  expect(await form.open(1)).toBeNull()
  answer.mockResolvedValueOnce(envelope(null, 404))
  expect(await form.open(1)).toBe('retired')
})

it('tells how far the saved report has come, whoever sends it', async () => {
  const form = createReportForm()
  await form.open(1)
  form.values.answers.total_screened = '40'
  while (form.step.value < 4) await form.goOn()
  await form.goOn()
  expect([form.isDone.value, form.saved.value?.sync_status]).toEqual([true, 'UNSYNCED'])
  answer.mockResolvedValueOnce(envelope({ id: 12 }))
  await sendWaitingReports({ atOnce: true })
  await form.followUpload()
  expect(form.saved.value).toMatchObject({ sync_status: 'SYNCED', total_screened: 40 })
})

it('counts the screenings of the period and the post into the columns that ask for them', async () => {
  const screenings = [
    { gender: 'MALE', symptoms_present: 1, temperature_value: 38.2 },
    { gender: 'FEMALE', symptoms_present: 0, temperature_value: 39 },
    { gender: 'FEMALE', record_status: 'VOIDED' },
    { gender: 'FEMALE', deleted_at: '2026-03-02 10:00:00' },
    { gender: 'FEMALE', poe_code: 'QL-ZENITH-009' },
    { gender: 'FEMALE', captured_at: '2026-03-02 00:00:00' },
  ]
  for (const [at, fields] of screenings.entries())
    await dbPut('primary_screenings', {
      client_uuid: `screening-${at}`,
      poe_code: officer.poe_code,
      captured_at: '2026-03-01 23:59:59',
      record_status: 'COMPLETED',
      ...fields,
    } as PrimaryScreening)
  const keys = ['total_screened', 'total_male', 'total_asymptomatic', 'fever_above_38', 'deaths']
  await dbPut('aggregated_templates_cache', template(3, ...keys) as CachedTemplate)
  const form = createReportForm()
  await form.open(3)
  Object.assign(form.values, { period_start: '2026-03-01', period_end: '2026-03-01' })
  await form.autofillFromScreenings()
  expect(form.countMessage.value).toBe('Pre-filled from 2 local screening records.')
  expect(Object.values(form.values.answers)).toEqual(['2', '1', '1', '1', '0'])
  form.values.period_start = '2026-02-28'
  await nextTick()
  expect(form.countMessage.value).toMatch('another period')
})

it('replaces the templates of a country, and keeps the old ones when the new ones cannot be stored', async () => {
  answer.mockResolvedValueOnce(envelope([{ ...template(5), is_default: true }]))
  expect(await syncPublishedTemplates()).toBe(1)
  expect(await dbGet('aggregated_templates_cache', 5)).toMatchObject({ is_default: 1 })
  expect(await dbGet('aggregated_templates_cache', 1)).toBeNull()

  answer.mockResolvedValueOnce(envelope([template(6), { ...template(7), id: undefined }]))
  expect(await syncPublishedTemplates()).toBe('failed')
  expect((await dbGetAll('aggregated_templates_cache')).map(({ id }) => id)).toEqual([5])
  answer.mockResolvedValueOnce(envelope([], 500))
  expect(await syncPublishedTemplates()).toBe('refused')
})
