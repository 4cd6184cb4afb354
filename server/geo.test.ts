import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import type { PoeRecord } from '@/services/poe/bundle'
import { startServer, type RunningServer } from './app'

const NATIONAL_ADMIN = 1
const DISTRICT_SUPERVISOR = 3

let dataDir: string
let server: RunningServer
beforeAll(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'geography-'))
  server = await startServer({ dataDir })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

async function send(method: string, path: string, body?: object) {
  const answer = await fetch(`${server.address}/api${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify({ user_id: NATIONAL_ADMIN, ...body }),
  })
  return { status: answer.status, etag: answer.headers.get('ETag'), ...(await answer.json()) }
}
const bundle = () => send('GET', '/poes/bundle')
const idOf = async (path: string, name: string) =>
  (await send('GET', path)).data.find((row: { name: string }) => row.name === name).id as number

test('a point of entry reaches the devices when it is added, changed and deleted, each once', async () => {
  const before = await bundle()
  expect(before.data.poes).toEqual(BUILTIN_POE_BUNDLE.poes)
  expect(before.data.administrative_groups).toEqual(BUILTIN_POE_BUNDLE.administrative_groups)

  const province_id = await idOf('/geo/provinces?country=QL', 'Orvane')
  const district_id = await idOf('/geo/districts', 'Orvane City')
  const quay = { poe_name: 'Long Quay', poe_type: 'port', province_id, district_id, is_active: true }
  expect((await send('POST', '/geo/poes', { ...quay, user_id: DISTRICT_SUPERVISOR })).status).toBe(403)
  const { data: added } = await send('POST', '/geo/poes', quay)
  expect((await send('POST', '/geo/poes', quay)).status).toBe(409)

  const after = await bundle()
  expect(after.etag).not.toBe(before.etag)
  const isQuay = (poe: PoeRecord) => poe.id === added.external_id
  expect(after.data.poes.filter(isQuay)).toEqual([
    expect.objectContaining({
      poe_code: 'QL-ORVANECI-003',
      transport_mode: 'water',
      district: 'Orvane City',
      admin_level_1: 'Orvane',
    }),
  ])

  const path = `/geo/poes/${added.id}`
  const elsewhere = await idOf('/geo/districts', 'Ambrel')
  expect((await send('PATCH', path, { ...quay, district_id: elsewhere })).status).toBe(422)
  expect((await send('PATCH', path, { ...quay, poe_name: 'Short Quay' })).status).toBe(200)
  expect((await bundle()).data.poes.find(isQuay).poe_name).toBe('Short Quay')
  expect((await send('DELETE', `${path}?user_id=${NATIONAL_ADMIN}`)).status).toBe(200)
  expect((await bundle()).etag).toBe(before.etag)
})

test('a point of entry with staff stays', async () => {
  const { data } = await send('GET', '/geo/poes?country=QL')
  const airport = data.find((poe: PoeRecord) => poe.poe_code === 'QL-ORVANECI-001')
  const refusal = await send('DELETE', `/geo/poes/${airport.id}?user_id=${NATIONAL_ADMIN}`)
  expect(refusal.status).toBe(409)
  expect((await bundle()).data.poes).toHaveLength(36)
})

test('a new district is offered for points of entry and for addresses', async () => {
  const district = { name: 'Newfold', province_id: await idOf('/geo/provinces', 'Orvane') }
  const { data: before } = await send('GET', '/geo/tree/version')
  expect((await send('POST', '/geo/districts', district)).status).toBe(200)
  expect((await send('POST', '/geo/districts', district)).status).toBe(409)
  const { data } = await send('GET', '/geo/tree')
  expect(data.districts).toContainEqual(expect.objectContaining({ name: 'Newfold' }))
  expect((await send('GET', '/geo/tree/version')).data).not.toEqual(before)
  const { administrative_groups: groups } = (await bundle()).data
  expect(groups[1].districts).toContain('Newfold')
})
