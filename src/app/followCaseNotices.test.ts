// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { Router } from 'vue-router'
import type { SessionRecord } from '@/access/session'
import { dbPut } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { appendWrite, noteRefusal, removeQueuedWrite } from '@/sync/alerts/alertQueue'
import { forgetNotice, noteForOfficer, type CaseNotice } from '@/sync/caseNotices'
import { inTurn } from '@/sync/turns'
import type { Question } from '@/ui/dialogs'
import { followCaseNotices } from './followCaseNotices'
import { setSignedInUser } from './signedInUser'

const said = vi.hoisted(() => [] as string[])
vi.mock('@/ui/dialogs', () => ({
  confirmDialog: async ({ message }: Question) => {
    said.push(message!)
    return true
  },
}))

/** The server has refused it after it had waited. */
function refuse(alert_id: number, alert_name: string, reason: string, uid = 3): void {
  const path = `/alerts/${alert_id}/close`
  const { queued } = appendWrite({
    method: 'PATCH',
    path,
    body: {},
    uid,
    kind: 'close',
    alert_id,
    alert_name,
  })
  noteRefusal(queued, reason)
  removeQueuedWrite(queued.id)
}

const currentRoute = shallowRef<object>({ name: 'Home', params: {}, query: {} })
const push = vi.fn(async () => {})

beforeEach(() => vi.useFakeTimers())

it('tells of refused changes to alerts together, by name, once, and takes no field from whoever types', async () => {
  setSignedInUser({ id: 3 } as SessionRecord)
  followCaseNotices({ currentRoute, push } as unknown as Router)
  document.body.innerHTML = '<input />'
  const field = document.querySelector('input')!
  field.focus()
  refuse(41, 'Jane Doe · A-41', 'It has been reopened.')
  for (let count = 0; count < 50; count += 1) refuse(42, 'Ada Merrow · A-42', 'It has been escalated.')
  refuse(43, 'Bela Corrin · A-43', 'Not for him.', 9)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(said).toEqual([])

  field.blur()
  await vi.advanceTimersByTimeAsync(5000)
  expect(said).toHaveLength(1)
  for (const word of ['Jane Doe', 'Ada Merrow', 'reopened', 'escalated']) expect(said[0]).toContain(word)
  expect(push).toHaveBeenCalledWith('/alerts')

  // There it is said already.
  currentRoute.value = { name: 'AlertWarRoom', params: { id: '41' }, query: {} }
  refuse(41, 'Jane Doe · A-41', 'It has been escalated.')
  await vi.advanceTimersByTimeAsync(5000)
  expect(said).toHaveLength(1)

  setSignedInUser({ id: 9 } as SessionRecord)
  await vi.advanceTimersByTimeAsync(5000)
  expect(said.slice(1)).toEqual([expect.stringContaining('Bela Corrin')])
  expect(push).toHaveBeenLastCalledWith('/alerts/43/war-room')
})

it('says nothing that the case form tells by itself once the case has been sent', async () => {
  setSignedInUser({ id: 5 } as SessionRecord)
  said.length = 0
  const notice: CaseNotice = { kind: 'found', caseUuid: 'case-1', userId: 5, found: ['bleeding'] }
  let arrive = () => {}
  void inTurn(notice.caseUuid, () => new Promise<void>((done) => (arrive = done)))
  noteForOfficer(notice)
  await vi.advanceTimersByTimeAsync(20_000)
  forgetNotice(notice)
  arrive()
  await vi.advanceTimersByTimeAsync(5000)
  expect(said).toEqual([])
})

it('tells of all that a colleague did to one case together, and whose it is before its profile is saved', async () => {
  setSignedInUser({ id: 6 } as SessionRecord)
  said.length = 0
  const form_draft: Record<number, object> = { 6: { to: { profile: { traveler_full_name: 'Ada Merrow' } } } }
  const stored = dbPut(STORES.SECONDARY_SCREENINGS, { client_uuid: 'case-2', form_draft } as SecondaryCase)
  await vi.advanceTimersByTimeAsync(1000)
  await stored
  noteForOfficer({ kind: 'contradicted', caseUuid: 'case-2', userId: 6 })
  noteForOfficer({ kind: 'found', caseUuid: 'case-2', userId: 6, found: ['bleeding'] })
  noteForOfficer({ kind: 'found', caseUuid: 'case-3', userId: 6, found: ['cough'] })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(said).toEqual([
    expect.stringMatching(/something else than your colleague for Ada Merrow[^]*bleeding/),
    expect.stringContaining('cough'),
  ])
})

it('tells an officer also of what another tab of his phone has heard, unless he has read it there', async () => {
  setSignedInUser({ id: 7 } as SessionRecord)
  await vi.advanceTimersByTimeAsync(5000)
  said.length = 0
  const notice: CaseNotice = { kind: 'found', caseUuid: 'case-4', userId: 7, found: ['bleeding'] }
  async function hearElsewhere(notices: CaseNotice[]) {
    localStorage.setItem('CASE_NOTICES_V1', JSON.stringify(notices))
    window.dispatchEvent(new StorageEvent('storage', { key: 'CASE_NOTICES_V1' }))
    await vi.advanceTimersByTimeAsync(5000)
  }
  const hidden = vi.spyOn(document, 'hidden', 'get')
  async function takeUp() {
    hidden.mockReturnValue(false)
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(100)
  }
  hidden.mockReturnValue(true)
  await hearElsewhere([notice])
  await hearElsewhere([])
  await takeUp()
  expect(said).toEqual([])

  hidden.mockReturnValue(true)
  await hearElsewhere([notice])
  expect(said).toEqual([])
  // It stands there before he presses anything.
  await takeUp()
  expect(said).toEqual([expect.stringContaining('bleeding')])
})
