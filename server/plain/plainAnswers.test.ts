import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startServer, type RunningServer } from '../app'

const dataDir = mkdtempSync(join(tmpdir(), 'plain-'))
let server: RunningServer
beforeAll(async () => {
  server = await startServer({ dataDir, isPlain: true, demoCase: true })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

const ask = async (path: string, options?: RequestInit) => {
  const answer = await server.answer(new Request(`http://server/api${path}`, options))
  return { status: answer.status, headers: answer.headers, ...((await answer.json()) as { data: unknown }) }
}

it('refuses what no client may ask, in turns', async () => {
  const paths = ['/users/1?user_id=1', '/secondary-screenings/by-notification/1?user_id=1', '/alerts']
  const statuses = []
  for (const path of paths) statuses.push((await ask(path)).status)
  expect(statuses).toEqual([400, 404, 405])
})

it('tells what is promised, in a form of its own', async () => {
  const { data, headers } = await ask('/screening-records/1?user_id=1')
  expect(headers.has('Date')).toBe(false)
  expect(data).toMatchObject({ created_at: expect.stringMatching(/T.*Z$/), symptoms: expect.any(Array) })
  expect(data).not.toHaveProperty('referral_id')
  const accounts = await ask('/users?user_id=1')
  expect(accounts.data).toMatchObject({ items: { length: 5 }, pages: expect.any(Number) })
  const screening = {
    client_uuid: 'a',
    captured_by_user_id: 6,
    captured_at: '2026-03-01 10:00:00',
    gender: 'MALE',
    symptoms_present: 1,
  }
  const told = await ask('/primary-screenings', { method: 'POST', body: JSON.stringify(screening) })
  expect(told.data).toEqual({ id: expect.any(Number), notification: { id: expect.any(Number) } })
})
