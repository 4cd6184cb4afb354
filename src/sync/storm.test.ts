import { afterEach, expect, it } from 'vitest'
import { findAccount } from '@server/accounts'
import { referralsOf, screeningsOf } from '@server/domain/screenings'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { passTime } from '@/testing/ownTime'

/* An officer captures travellers on a day on which everything goes wrong. STORM_SEED=1,2,3 plays other days. */

const SEEDS = (process.env.STORM_SEED ?? '20260301,20260302').split(',').map(Number)
const TRAVELLERS = 300
/** Longer than any record waits for its next try. */
const LONG_MS = 200_000
const VOID_REASON = 'Entered twice by mistake'

const load = async () => ({
  ...(await import('@/db/operations')),
  ...(await import('@/records/primaryScreening')),
  ...(await import('./engine')),
})

let day: Day
afterEach(() => day.end())

it.each(SEEDS)(
  'brings every screening to the server exactly once, whatever happens on the way (seed %i)',
  async (seed) => {
    day = await beginDay(seed, '2026-03-02T08:00:00Z')
    const { chance, server } = day
    const officer = findAccount(server.database, 'poe_primary')!
    const captured = new Set<string>()
    const voided = new Set<string>()
    let isCalm = false

    /** Some are voided while they are on their way, and some the server refuses for no reason. */
    async function serve(request: Request): Promise<Response> {
      const { client_uuid } = (await request.clone().json()) as { client_uuid?: string }
      const answer =
        !isCalm && chance() < 0.1
          ? Response.json({ success: false, message: 'Not now' }, { status: chance() < 0.5 ? 422 : 200 })
          : await server.answer(request)
      if (!isCalm && client_uuid && chance() < 0.1)
        await page.whileOpen(async () => {
          if (await page.voidScreening(client_uuid, VOID_REASON)) voided.add(client_uuid)
        })
      return answer
    }
    const phone = createPhone({ chance, isOver: () => isCalm, serve, closings: 0.002 })
    const openPage = () => phone.openPage(officer, load)
    let page = await passTime(openPage())

    async function captureNext(): Promise<void> {
      const symptomsPresent = chance() < 0.3
      const capture = await page.whileOpen(() =>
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

    async function play(): Promise<void> {
      while (captured.size < TRAVELLERS) {
        const flushing = page.whileOpen(() => page.flushAll())
        for (let next = 0; next < 20 && !page.isClosed(); next += 1) {
          await captureNext()
          await pause(chance() * 1000)
        }
        await flushing
        if (page.isClosed()) page = await openPage()
        await pause(LONG_MS)
      }
      isCalm = true
      page = await openPage()
      for (let round = 0; round < 5; round += 1) {
        await page.whileOpen(() => page.flushAll())
        await pause(LONG_MS)
      }
    }
    await passTime(play())

    const held = await passTime(
      page.whileOpen(async () => ({
        pending: (await page.getPendingCounts()).filter(({ pending }) => pending > 0),
        onDevice: await page.dbGetAll('primary_screenings'),
      })),
    )
    const { pending, onDevice } = held!
    expect(pending).toEqual([])
    const screenings = screeningsOf(server.database)
    const uuidsOf = (records: Iterable<{ client_uuid: string }>) =>
      [...records].map(({ client_uuid }) => client_uuid).sort()
    expect(uuidsOf(screenings.all())).toEqual(uuidsOf(onDevice))
    expect([...captured].filter((uuid) => !uuidsOf(onDevice).includes(uuid))).toEqual([])
    expect(voided.size).toBeGreaterThan(0)

    const wrong = onDevice.filter(({ client_uuid, id, record_status, symptoms_present }) => {
      const isVoid = record_status === 'VOIDED'
      const referrals = referralsOf(server.database).where('screening_id', Number(id))
      return (
        (voided.has(client_uuid) && !isVoid) ||
        screenings.get(Number(id))?.record_status !== record_status ||
        referrals.length !== symptoms_present ||
        referrals.some(({ status }) => (status === 'CLOSED') !== isVoid)
      )
    })
    expect(wrong).toEqual([])
  },
  60_000,
)
