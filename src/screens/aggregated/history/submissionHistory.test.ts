// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbPut } from '@/db/operations'
import { useSubmissionHistory } from './useSubmissionHistory'

const officer = { id: 7, country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
const today = new Date().toISOString().slice(0, 10)
const reportOf = (client_uuid: string, sync_status: 'SYNCED' | 'UNSYNCED', day = today) =>
  ({
    ...makeRecordEnvelope(officer),
    client_uuid,
    sync_status,
    period_start: `${day} 00:00:00`,
    period_end: `${day} 23:59:59`,
  }) as unknown as AggregatedSubmission

function open() {
  let history!: ReturnType<typeof useSubmissionHistory>
  const app = createApp({
    setup() {
      history = useSubmissionHistory()
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return { ...history, leave: () => app.unmount() }
}

it("shows this device's reports at once, then the server's with those that it has not got", async () => {
  sessionStorage.setItem('AUTH_DATA', JSON.stringify(officer))
  for (const report of [
    reportOf('sent', 'SYNCED'),
    reportOf('waiting', 'UNSYNCED'),
    reportOf('long ago', 'SYNCED', '2019-03-01'),
  ])
    await dbPut('aggregated_submissions', report)
  let answerNow = () => {}
  const held = new Promise<void>((settle) => (answerNow = settle))
  let isAway = false
  let isTaking = false
  vi.stubGlobal('fetch', async (_path: string, { method }: RequestInit) => {
    await held
    if (method === 'POST' ? !isTaking : isAway) throw new TypeError('Failed to fetch')
    if (method === 'POST') return Response.json({ success: true, data: { id: 9 } })
    const items = [reportOf("a colleague's", 'SYNCED'), reportOf('sent', 'SYNCED')]
    return Response.json({ success: true, data: { items, page: 1, pages: 1 } })
  })

  const history = open()
  const shown = () => history.items.value.map(({ client_uuid }) => client_uuid)
  await vi.waitFor(() => expect(shown().toSorted()).toEqual(['sent', 'waiting']))
  expect(history.isAnswered.value).toBe(false)
  answerNow()
  const all = ['waiting', "a colleague's", 'sent']
  await vi.waitFor(() => expect(shown()).toEqual(all))

  isAway = true
  await dbPut('aggregated_submissions', reportOf('typed offline', 'UNSYNCED', '2019-03-01'))
  await history.reload()
  expect([history.isFromServer.value, shown()]).toEqual([false, ['typed offline', ...all]])
  isTaking = true
  await history.reload()
  await vi.waitFor(() =>
    expect(history.items.value.every(({ sync_status }) => sync_status === 'SYNCED')).toBe(true),
  )
  history.leave()
})
