import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { alertsOf } from '@server/domain/alerts'
import { casesOf } from '@server/domain/cases'
import { referralsOf, storeScreening } from '@server/domain/screenings'
import { openPhone } from '@/testing/phones'
import type { CaseForm } from './createCaseForm'

const load = async () => ({
  ...(await import('@/sync/engine')),
  ...(await import('@/sync/caseNotices')),
  ...(await import('@/db/operations')),
  ...(await import('./createCaseForm')),
})
type Phone = Awaited<ReturnType<typeof openPhone<Awaited<ReturnType<typeof load>>>>>

const dataDir = mkdtempSync(join(tmpdir(), 'two-phones-'))
const network = { onLine: true }
let server: RunningServer

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('navigator', network)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  for (const level of ['log', 'warn', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  network.onLine = true
  server.controls!.reset()
})

const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

/** A feverish traveller who was referred by somebody else. */
function refer(): string {
  const { screening } = storeScreening(server.database, {
    client_uuid: crypto.randomUUID(),
    captured_by_user_id: findAccount(server.database, 'poe_primary')!.id,
    captured_at: new Date().toISOString(),
    gender: 'MALE',
    symptoms_present: 1,
    temperature_value: 39.1,
    temperature_unit: 'C',
    traveler_full_name: 'John Roe',
  })
  return referralsOf(server.database).where('screening_id', screening.id)[0]!.client_uuid
}

const phoneOf = (username: string) => openPhone(load, findAccount(server.database, username)!)
const uploadsEnd = ({ state }: CaseForm) =>
  vi.waitFor(() => expect(state.caseSyncState.running).toBe(false), 10_000)

/** Opens the traveller's case and fills it in, up to its last step. */
const examine = (phone: Phone, referral: string, isBleeding: boolean) =>
  phone(async ({ createCaseForm }) => {
    const form = createCaseForm({ tell: () => {}, leaveFor: () => {} })
    await form._doInitPage(referral, 'test')
    Object.assign(form.state.profile, {
      traveler_age_years: 34,
      traveler_nationality_country_code: 'QT',
      journey_start_country_code: 'QT',
      conveyance_type: 'LAND',
      arrival_datetime_input: '2026-03-01T14:05',
    })
    await form.saveStep1AndNext()
    if (isBleeding) for (const code of ['bleeding', 'headache']) form.tapSymptom(code)
    await form.saveStep2AndNext()
    const code = 'CONTACT_PERSON_INFECTIOUS'
    if (isBleeding) form.state.exposures[code] = { exposure_code: code, response: 'YES', details: null }
    await form.saveStep3AndAnalyse()
    await uploadsEnd(form)
    return form
  })

const finish = (phone: Phone, form: CaseForm, disposition: string) =>
  phone(async ({ flushAll }) => {
    form.chooseDisposition(disposition)
    form.state.disposition.officer_notes = `${disposition} it is`
    if (!form.state.actions.some(({ is_done }) => is_done)) form.toggleAction('ISOLATION_PRECAUTIONS')
    await form.dispositionCase()
    await uploadsEnd(form)
    await flushAll()
  })

it.each(['at once', 'without a network, and later'])(
  'lets the first ending of a case stand when a colleague ends it %s',
  async (when) => {
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    // The colleague has reached the last step before the bleeding is found.
    const light = await examine(second, referral, false)
    const grave = await examine(first, referral, true)
    expect(light.state.caseUuid).toBe(grave.state.caseUuid)
    await finish(first, grave, 'ISOLATED_ADMITTED')

    network.onLine = when === 'at once'
    await finish(second, light, 'RELEASED_NO_CONDITION')
    network.onLine = true
    letMinutesPass(30)
    await second(({ flushAll }) => flushAll())

    const there = casesOf(server.database).where('client_uuid', grave.state.caseUuid!)
    expect(there).toMatchObject([{ final_disposition: 'ISOLATED_ADMITTED', risk_level: 'CRITICAL' }])
    expect(alertsOf(server.database).where('case_id', there[0]!.id)).toHaveLength(1)
    await second(async ({ dbGet, getPendingCounts, caseNoticesFor }) => {
      const held = await dbGet('secondary_screenings', light.state.caseUuid!)
      expect(held).toMatchObject({ final_disposition: 'ISOLATED_ADMITTED', risk_level: 'CRITICAL' })
      expect((await getPendingCounts()).every(({ pending }) => pending === 0)).toBe(true)
      const colleague = findAccount(server.database, 'poe_admin')!
      expect(caseNoticesFor(colleague.id)).toMatchObject([{ kind: 'overtaken', caseUuid: held!.client_uuid }])
    })
  },
)

it("tells this phone's own ending, whose answer was lost, from a colleague's", async () => {
  const phone = await phoneOf('poe_secondary')
  const form = await examine(phone, refer(), true)
  server.controls!.disturb({ path: '/sync', method: 'POST' })
  server.controls!.disturb({ path: '/sync', method: 'POST', drop: 'after' })
  await finish(phone, form, 'ISOLATED_ADMITTED')
  letMinutesPass(5)
  await phone(async ({ flushAll, dbGet, caseNoticesFor }) => {
    await flushAll()
    expect(await dbGet('secondary_screenings', form.state.caseUuid!)).toMatchObject({ sync_status: 'SYNCED' })
    expect(caseNoticesFor(findAccount(server.database, 'poe_secondary')!.id)).toEqual([])
  })
})
