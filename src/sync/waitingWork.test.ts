// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { dbPut } from '@/db/operations'

it('counts what no store of the engine holds: contacts, accounts that wait for a password, alert changes', async () => {
  const record = { client_uuid: 'one', sync_status: 'UNSYNCED', record_version: 1 }
  await dbPut('traced_contacts', record as never)
  await dbPut('users_local', { ...record, sync_status: 'FAILED' } as never)
  await dbPut('users_local', { ...record, client_uuid: 'two', sync_status: 'SYNCED' } as never)
  await dbPut('primary_screenings', record as never)
  localStorage.setItem('ALERT_OUTBOX_V1', JSON.stringify([{ id: 'a', alert_id: 7, kind: 'acknowledge' }]))

  const { countWaitingWork, totalWaiting } = await import('./waitingWork')
  const work = await countWaitingWork()
  const waiting = work.filter(({ pending }) => pending).map(({ key, pending }) => [key, pending])
  expect(waiting).toEqual([
    ['primary_screenings', 1],
    ['traced_contacts', 1],
    ['users_local', 1],
    ['alert_changes', 1],
  ])
  expect(totalWaiting(work)).toBe(4)
})
