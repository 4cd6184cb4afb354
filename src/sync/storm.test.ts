import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { referralsOf, screeningsOf } from '@server/domain/screenings'
import { chanceFrom, openPage as openClosingPage, troubleBy } from '@/testing/storm'

const TRAVELLERS = 300
const SEED = Number(process.env.STORM_SEED ?? 20_260_301)

vi.mock('@/core/appConfig', async (original) => {
  const { APP_CONFIG } = await original<typeof import('@/core/appConfig')>()
  return { APP_CONFIG: { ...APP_CONFIG, SYNC_TIMEOUT_MS: 40 } }
})

const officer = { id: 5, role_key: 'POE_PRIMARY', country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
const stored = new Map([['AUTH_DATA', JSON.stringify(officer)]])
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
}
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const VOID_REASON = 'Entered twice by mistake'

interface Storm {
  mayClose: () => boolean
  mayVoid: () => boolean
}

/** A page on which an officer may void a screening while it is on its way. */
function openPage({ mayClose, mayVoid }: Storm) {
  let records: typeof import('@/records/primaryScreening')
  return openClosingPage(
    async () => {
      records = await import('@/records/primaryScreening')
      return { ...records, ...(await import('./engine')) }
    },
    {
      mayClose,
      async whileSent({ body }) {
        const { client_uuid } = JSON.parse(String(body)) as { client_uuid?: string }
        if (client_uuid && mayVoid() && (await records.voidScreening(client_uuid, VOID_REASON)))
          voided.add(client_uuid)
      },
    },
  )
}

const voided = new Set<string>()
const dataDir = mkdtempSync(join(tmpdir(), 'storm-'))
let server: RunningServer

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  vi.stubGlobal('sessionStorage', storage)
  vi.stubGlobal('localStorage', storage)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})

it(`brings every screening to the server exactly once, whatever happens on the way (seed ${SEED})`, async () => {
  console.info(`storm seed: ${SEED}`)
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const chance = chanceFrom(SEED)
  const captured = new Set<string>()
  /** Longer than any record waits for its next try. */
  const letTimePass = () => vi.setSystemTime(Date.now() + 200_000)
  const storm = { mayClose: () => chance() < 0.004, mayVoid: () => chance() < 0.1 }

  let page = await openPage(storm)
  async function captureNext() {
    const symptomsPresent = chance() < 0.3
    const capture = await page.whileOpen(
      page.captureScreening(officer, {
        direction: 'ENTRY',
        gender: 'FEMALE',
        temperature: symptomsPresent ? '38.7' : '36.6',
        symptomsPresent,
        name: `Traveller ${captured.size}`,
        signs: [],
      }),
    )
    if (capture) captured.add(capture.screening.client_uuid)
  }

  while (captured.size < TRAVELLERS) {
    server.controls!.reset()
    for (let request = 0; request < 60; request += 1)
      server.controls!.disturb({ path: '/primary-', ...troubleBy(chance) })
    const flushing = page.whileOpen(page.flushAll())
    for (let next = 0; next < 20 && !page.isClosed(); next += 1) {
      await captureNext()
      await pause(chance() * 6)
    }
    await flushing
    if (page.isClosed()) page = await openPage(storm)
    letTimePass()
  }

  server.controls!.reset()
  page = await openPage({ mayClose: () => false, mayVoid: () => false })
  const pending = async () => (await page.getPendingCounts()).reduce((sum, store) => sum + store.pending, 0)
  for (let round = 0; round < 5 && (await pending()) > 0; round += 1) {
    await page.flushAll()
    letTimePass()
  }
  expect(await pending()).toBe(0)

  const { dbGetAll } = await import('@/db/operations')
  const onDevice = await dbGetAll('primary_screenings')
  const onServer = [...screeningsOf(server.database).all()]
  const uuidsOf = (records: { client_uuid: string }[]) => records.map(({ client_uuid }) => client_uuid).sort()
  expect(uuidsOf(onServer)).toEqual(uuidsOf(onDevice))
  expect([...captured].filter((uuid) => !uuidsOf(onDevice).includes(uuid))).toEqual([])
  expect(voided.size).toBeGreaterThan(0)

  const referrals = referralsOf(server.database)
  const wrong = onDevice.filter(({ client_uuid, id, record_status, symptoms_present }) => {
    const isVoid = record_status === 'VOIDED'
    const ofScreening = referrals.where('screening_id', Number(id))
    return (
      (voided.has(client_uuid) && !isVoid) ||
      screeningsOf(server.database).get(Number(id))?.record_status !== record_status ||
      ofScreening.length !== symptoms_present ||
      ofScreening.some(({ status }) => (status === 'CLOSED') !== isVoid)
    )
  })
  expect(wrong).toEqual([])
}, 60_000)
