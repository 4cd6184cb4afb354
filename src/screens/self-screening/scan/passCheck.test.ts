import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { referralsOf, screeningsOf } from '@server/domain/screenings'
import { findSelfScreening, issuePass, tokenOf } from '@server/domain/selfScreenings'
import { createPassCheck } from './passCheck'

const HERE = 'QL-ORVANECI-001'
const ELSEWHERE = 'QL-AMBREL-001'
const OFFICER = { id: 5, role_key: 'POE_PRIMARY', poe_code: HERE, full_name: 'Priya Lorne' }
const COLLEAGUE = { id: 6, role_key: 'POE_SECONDARY', poe_code: HERE, full_name: 'Samuel Okart' }
const HEALTHY = { full_name: 'Jonas Berg', sex: 'Male', temperature: '36,8 C' }
const UNWELL = { ...HEALTHY, feels_unwell: true, risk_band: 'HIGH', is_flagged: true }

const dataDir = mkdtempSync(join(tmpdir(), 'passes-'))
let server: RunningServer
let signedIn = OFFICER

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  signedIn = OFFICER
  server.controls!.reset()
})

function newCheck() {
  const told: string[] = []
  const asked: string[] = []
  const check = createPassCheck({
    ask: async ({ title }) => asked.push(title) > 0,
    tell: (message) => told.push(message),
    beep: () => {},
  })
  return { ...check, told, asked }
}

type Issue = Parameters<typeof issuePass>
const issue = (
  declared: Issue[2] = HEALTHY,
  pass_status: 'ISSUED' | 'USED' | 'REVOKED' | 'EXPIRED' = 'ISSUED',
  poe = HERE,
) => issuePass(server.database, poe, declared, { pass_status })
const held = (reference: string) => findSelfScreening(server.database, reference)!
const screeningsFor = (reference: string) =>
  screeningsOf(server.database).where('client_uuid', held(reference).screening_uuid)

test.each([
  ['ISSUED', HEALTHY, HERE, 'Valid pass', 'primary'],
  ['USED', HEALTHY, HERE, 'Already used', undefined],
  ['REVOKED', HEALTHY, HERE, 'Revoked', undefined],
  ['EXPIRED', HEALTHY, HERE, 'Expired', undefined],
  ['ISSUED', UNWELL, HERE, 'Valid pass', 'secondary'],
  ['REVOKED', UNWELL, HERE, 'Revoked', 'secondary'],
  ['ISSUED', HEALTHY, ELSEWHERE, 'Valid pass', null],
] as const)('%s, %o, at %s: %s leads to %s', async (status, declared, poe, label, action) => {
  const { check, guide, port, mayManage, verify } = newCheck()
  await verify(tokenOf(issue(declared, status, poe)))
  expect(check.verdict?.label).toBe(label)
  expect(guide.value?.action).toBe(action)
  expect(port.value?.expected).toBe(poe === HERE ? undefined : 'Ambrel Bridge')
  expect(mayManage.value).toBe(poe === HERE)
})

test('a forged code is no pass, and whoever answers in place of the server says nothing about it', async () => {
  const { check, guide, verify, tryAgain } = newCheck()
  const pass = issue()
  for (const body of [undefined, { message: 'Not found' }]) {
    if (body) server.controls!.disturb({ path: '/verify/', status: 404, body })
    await verify(`${pass.public_ref}.${'0'.repeat(32)}`)
    expect(check).toMatchObject({ state: 'result', pass: null, verdict: { label: 'Invalid pass' } })
  }
  for (const [trouble, state] of [
    [{ drop: 'before' }, 'unreachable'],
    [{ status: 500 }, 'unanswered'],
    [{ status: 404, body: '<h1>Welcome to the airport</h1>' }, 'unanswered'],
    [{ status: 200, body: { url: 'https://login.example' } }, 'unanswered'],
  ] as const) {
    server.controls!.disturb({ path: '/verify/', ...trouble })
    await verify(tokenOf(pass))
    expect(check).toMatchObject({ state, pass: null, verdict: null })
    expect(guide.value).toBeNull()
  }
  await tryAgain()
  expect(check.verdict?.label).toBe('Valid pass')
})

test('what is shown belongs to the pass that was checked last', async () => {
  const { check, verify } = newCheck()
  const [slow, fast] = [issue(UNWELL), issue()]
  server.controls!.disturb({ path: `/self-screenings/${slow.public_ref}`, delayMs: 150 })
  await Promise.all([
    verify(tokenOf(slow)),
    new Promise((go) => setTimeout(go, 50)).then(() => verify(tokenOf(fast))),
  ])
  expect(check).toMatchObject({ pass: { public_ref: fast.public_ref }, record: { full_name: 'Jonas Berg' } })
  expect(check.record?.is_flagged).toBeUndefined()
})

test('a traveller is recorded once, by a double tap and although the answer was lost', async () => {
  const { public_ref, ...pass } = issue(UNWELL)
  const { check, isRecorded, verify, routeSelfScreening, told, asked } = newCheck()
  await verify(tokenOf({ public_ref, ...pass }))
  server.controls!.disturb({ path: '/route', drop: 'after' })
  await Promise.all([routeSelfScreening(), routeSelfScreening()])
  expect([asked.length, told]).toEqual([1, ['Screening recorded.']])
  expect(check.verdict?.label).toBe('Already used')
  const [screening, ...others] = screeningsFor(public_ref)
  expect(others).toEqual([])
  expect(referralsOf(server.database).where('screening_id', screening!.id)).toMatchObject([
    { status: 'OPEN', poe_code: HERE },
  ])

  const later = newCheck()
  await later.verify(tokenOf({ public_ref, ...pass }))
  expect([isRecorded.value, later.isRecorded.value]).toEqual([true, true])
})

test('a slow record is told by name once the next pass is shown, which is not called recorded', async () => {
  const { isRouting, isRecorded, verify, routeSelfScreening, told } = newCheck()
  const [slow, next] = [issue({ ...UNWELL, full_name: 'Amara Okonjo' }), issue()]
  await verify(tokenOf(slow))
  server.controls!.disturb({ path: '/route', delayMs: 300 })
  const recording = routeSelfScreening()
  await new Promise((go) => setTimeout(go, 50))
  await verify(tokenOf(next))
  expect(isRouting.value).toBe(false)
  await recording
  expect(told).toEqual([expect.stringMatching(/^Amara Okonjo: Primary screening recorded/)])
  expect(isRecorded.value).toBe(false)
})

test('a pass that is scanned again while it is being recorded is not recorded twice', async () => {
  const { isRouting, isRecorded, verify, reset, routeSelfScreening, asked } = newCheck()
  const token = tokenOf(issue(UNWELL))
  await verify(token)
  server.controls!.disturb({ path: '/route', delayMs: 300 })
  const recording = routeSelfScreening()
  await new Promise((go) => setTimeout(go, 50))
  reset()
  await verify(token)
  expect(isRouting.value).toBe(true)
  await routeSelfScreening()
  await recording
  expect([asked.length, isRecorded.value, isRouting.value]).toEqual([1, true, false])
})

test('a request that never arrived is not called done', async () => {
  const pass = issue()
  const { check, isRecorded, guide, verify, routeSelfScreening, applyPassAction, told } = newCheck()
  await verify(tokenOf(pass))
  server.controls!.disturb({ path: '/route', drop: 'before' })
  await routeSelfScreening()
  server.controls!.disturb({ path: '/pass', drop: 'before' })
  await applyPassAction('use')
  expect(told).toEqual(Array(2).fill('Network error — try again when online.'))
  expect([isRecorded.value, guide.value?.action, check.verdict?.label]).toEqual([
    false,
    'primary',
    'Valid pass',
  ])
  expect(screeningsFor(pass.public_ref)).toEqual([])
})

test('a pass that a colleague used or revoked meanwhile clears nobody', async () => {
  for (const action of ['use', 'revoke'] as const) {
    const pass = issue()
    const mine = newCheck()
    await mine.verify(tokenOf(pass))
    signedIn = COLLEAGUE
    const theirs = newCheck()
    await theirs.verify(tokenOf(pass))
    await theirs.applyPassAction(action)
    signedIn = OFFICER
    await mine.routeSelfScreening()
    expect(mine.told).toEqual([expect.stringMatching(/^This pass is (used|revoked)/)])
    expect(mine.guide.value).toBeNull()
    expect(mine.check.verdict?.kind).not.toBe('ok')
    expect(screeningsFor(pass.public_ref)).toEqual([])
  }
})

test('who has just been recorded stays cleared, until the pass is revoked', async () => {
  const pass = issue()
  const { guide, verify, routeSelfScreening, applyPassAction } = newCheck()
  await verify(tokenOf(pass))
  await routeSelfScreening()
  expect(guide.value?.action).toBe('primary')
  const [screening] = screeningsFor(pass.public_ref)
  expect(screening).toMatchObject({ temperature_value: 36.8, symptoms_present: 0 })
  await applyPassAction('revoke')
  expect(guide.value).toBeNull()
  expect(held(pass.public_ref).pass_status).toBe('REVOKED')
})
