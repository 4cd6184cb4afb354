import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { geographyOf } from '@server/domain/geography'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { createGeoAdmin } from './geoAdmin'
import { blankGeoForm, poeFormOf, type GeoForm, type ServerPoeRow } from './geoForms'

const dataDir = mkdtempSync(join(tmpdir(), 'places-'))
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  const admin = findAccount(server.database, 'national_admin')
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(admin) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

it('says that regions are missing after a failure only', async () => {
  const toast = vi.fn()
  const admin = createGeoAdmin(toast)
  const listed = { success: true, data: { items: [] } }
  server.controls!.disturb({ path: '/geo/', method: 'GET', body: listed, times: 4 })
  await admin.ensureDirectories()
  expect(toast).not.toHaveBeenCalled()
  server.controls!.disturb({ path: '/geo/', method: 'GET', status: 500 })
  await admin.ensureDirectories()
  expect(toast).toHaveBeenCalledOnce()
})

it('a place that was switched off or renamed while its form was open stays so', async () => {
  const [first, second] = [createGeoAdmin(() => {}), createGeoAdmin(() => {})]
  const poe = BUILTIN_POE_BUNDLE.poes[0]!
  const held = () =>
    [...geographyOf(server.database).poes.all()].find(({ poe_code }) => poe_code === poe.poe_code)!
  const seen = (await first.rowToEdit(poe))!
  const save = (admin: typeof first, typed: Partial<GeoForm>, row: ServerPoeRow = seen) =>
    admin.saveGeoEntity('poe', { ...blankGeoForm(), ...poeFormOf(row), ...typed }, row)

  await save(second, { name: 'Hill Gate', is_active: false, border_country: 'Beyond' })
  expect(await save(first, { critical_details: 'Closed at night', border_country: 'Nearby' })).toMatchObject({
    replaced: { border_country: 'Beyond' },
  })
  expect(held()).toMatchObject({
    poe_name: 'Hill Gate',
    is_active: false,
    border_country: 'Nearby',
    payload: { critical_details: 'Closed at night' },
  })

  // Switched on again from a list that is hours old, nothing else changes.
  await save(second, { is_active: true }, { ...seen, is_active: false })
  expect(held()).toMatchObject({ poe_name: 'Hill Gate', is_active: true, border_country: 'Nearby' })
})

it('is edited from what has just been saved, also where that has yet to arrive', async () => {
  const admin = createGeoAdmin(() => {})
  const poe = BUILTIN_POE_BUNDLE.poes[2]!
  const seen = (await admin.rowToEdit(poe))!
  server.controls!.disturb({ path: '/geo/poes', method: 'PATCH', delayMs: 80 })
  void admin.saveGeoEntity('poe', { ...blankGeoForm(), ...poeFormOf(seen), border_country: 'Beyond' }, seen)
  expect(await createGeoAdmin(() => {}).rowToEdit(poe)).toMatchObject({ border_country: 'Beyond' })
})

it('shows a new place that arrived though its answer was lost', async () => {
  const admin = createGeoAdmin(() => {})
  const { district_id, province_id } = [...geographyOf(server.database).poes.all()][0]!
  const form = { ...blankGeoForm(), name: 'Low Gate', district_id: district_id!, province_id }
  server.controls!.disturb({ path: '/geo/poes', method: 'POST', drop: 'after' })
  expect(await admin.saveGeoEntity('poe', form, null)).toBeNull()
  await vi.waitFor(() =>
    expect(globalThis.POE_MAIN!.poes.map(({ poe_name }) => poe_name)).toContain('Low Gate'),
  )
})

it('changes no place that has got the number of the one that was seen', async () => {
  const admin = createGeoAdmin(() => {})
  const poe = BUILTIN_POE_BUNDLE.poes[1]!
  const seen = (await admin.rowToEdit(poe))!
  const { poes } = geographyOf(server.database)
  server.database.write(poes.change({ ...poes.get(seen.id)!, poe_code: 'QL-OTHER-001' }))
  const form = { ...blankGeoForm(), ...poeFormOf(seen), name: 'Hill Gate' }
  expect(await admin.saveGeoEntity('poe', form, seen)).toBeNull()
  expect(poes.get(seen.id)).toMatchObject({ poe_name: poe.poe_name })
  // Of the same name it is the same place under a new code.
  expect(await admin.rowToEdit(poe)).toMatchObject({ poe_code: 'QL-OTHER-001' })
  server.database.write(poes.change({ ...poes.get(seen.id)!, poe_name: 'Other Gate' }))
  expect(await admin.rowToDelete(poe)).toBeUndefined()
})
