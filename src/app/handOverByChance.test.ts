import { afterEach, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { screeningsOf } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { seeds } from '@/testing/byChance'
import { passTime } from '@/testing/ownTime'

/*
 * A phone goes from hand to hand between the officers of two points of entry, with and without a network. Each sees his
 * own point's travellers alone, what he does is sent as his, and what he has typed waits for him, or he hears why not.
 */

const CREW = ['poe_secondary', 'poe_admin', 'poe_data_officer', 'screener', 'poe_primary'] as const
type Officer = (typeof CREW)[number]
const SESSIONS = 16
const MOVES = 4

vi.setConfig({ testTimeout: 60_000 })

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.mock('node:crypto', async (original) => ({
  ...(await original<typeof import('node:crypto')>()),
  randomUUID: () => newUuid(),
}))

const load = async () => ({
  ...(await import('@/sync/engine')),
  ...(await import('@/sync/caseNotices')),
  ...(await import('@/db/operations')),
  ...(await import('@/records/primaryScreening')),
  ...(await import('@/frames/referrals/referralQueue')),
  ...(await import('@/screens/secondary/form/createCaseForm')),
})

let day: Day
afterEach(() => day.end())

it.each(seeds(3))('a phone that goes from hand to hand mixes nobody up (game %i)', async (seed) => {
  day = await beginDay(seed, '2026-03-02T08:00:00Z')
  const { chance, server } = day
  const phone = createPhone({ chance, isOver: () => true, serve: (request) => server.answer(request) })
  const pick = <T>(values: readonly T[]): T => values[Math.floor(chance() * values.length)]!
  const accountOf = (officer: Officer) => findAccount(server.database, officer)!
  const openPage = (officer: Officer) => phone.openPage(accountOf(officer), load)
  type Page = Awaited<ReturnType<typeof openPage>>
  /** Whoever screened a traveller, by the traveller's name. */
  const screened = new Map<string, Officer>()
  /** What somebody has typed of a traveller and not saved. */
  const typed = new Map<string, { officer: Officer; traveller: string; text: string }>()

  async function screen(page: Page, officer: Officer): Promise<void> {
    const name = `Traveller ${screened.size}`
    const values = { direction: 'ENTRY', gender: 'MALE', temperature: '39.1', signs: [] } as const
    await page.captureScreening(accountOf(officer), { ...values, name, symptomsPresent: true })
    screened.set(name, officer)
  }

  /** Looks into the queue, and works on somebody who waits there. */
  async function examine(page: Page, officer: Officer): Promise<void> {
    const queue = page.createReferralQueue(() => phone.network.onLine)
    await queue.loadReferralQueue()
    queue.stop()
    const { rows } = queue.state
    for (const { traveler_full_name } of rows)
      expect(accountOf(screened.get(traveler_full_name!)!).poe_code).toBe(accountOf(officer).poe_code)
    if (!rows.length) return
    const form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
    await form._doInitPage(pick(rows).notification_uuid, 'test')
    const { profile, disposition, viewOnly } = form.state
    if (viewOnly) return
    const traveller = profile.traveler_full_name
    const key = `${officer} ${traveller}`
    const shown = [...typed.values()].find(({ text }) => text === profile.closest_landmark)
    expect(shown, key).toBe(typed.get(key))

    const text = `${officer} at ${day.now()}`
    profile.closest_landmark = text
    typed.set(key, { officer, traveller, text })
    if (chance() < 0.5) return form.keepDraft()
    Object.assign(profile, {
      traveler_age_years: 34,
      traveler_nationality_country_code: 'QT',
      journey_start_country_code: 'QT',
      conveyance_type: 'LAND',
      arrival_datetime_input: '2026-03-01T14:05',
    })
    await form.saveStep1AndNext()
    typed.delete(key)
    if (chance() < 0.5) return
    await form.saveStep2AndNext()
    await form.saveStep3AndAnalyse()
    form.chooseDisposition('ISOLATED_ADMITTED')
    if (!form.isActionDone('ISOLATION_PRECAUTIONS')) form.toggleAction('ISOLATION_PRECAUTIONS')
    disposition.officer_notes = text
    await form.dispositionCase()
  }

  async function play(): Promise<void> {
    for (let session = 0; session < SESSIONS; session += 1) {
      phone.network.onLine = chance() < 0.6
      const officer = CREW[session] ?? pick(CREW)
      const page = await openPage(officer)
      await page.whileOpen(async () => {
        if (session < CREW.length || chance() < 0.2) await screen(page, officer)
        for (let move = 0; move < MOVES; move += 1) {
          await examine(page, officer)
          await pause(chance() * 60_000)
        }
        if (chance() < 0.5) await page.flushAll()
      })
    }
    phone.network.onLine = true
    for (const officer of CREW) {
      const page = await openPage(officer)
      await page.whileOpen(() => page.flushAll())
      await pause(200_000)
    }
    const arrived = [...screeningsOf(server.database).all()]
    expect(arrived).toHaveLength(screened.size)
    for (const { traveler_full_name, captured_by_user_id, poe_code } of arrived)
      expect(accountOf(screened.get(traveler_full_name!)!)).toMatchObject({
        id: captured_by_user_id,
        poe_code,
      })

    const page = await openPage('poe_admin')
    const cases = (await page.whileOpen(() => page.dbGetAll('secondary_screenings')))!
    const ended = cases.filter(({ case_status }) => case_status === 'DISPOSITIONED')
    expect(ended).not.toEqual([])
    for (const { officer, traveller, text } of typed.values()) {
      const record = ended.find((each) => each.traveler_full_name === traveller)
      if (!record) continue
      const heard = await page.whileOpen(async () => page.caseNoticesFor(accountOf(officer).id))
      expect(heard, text).toContainEqual(expect.objectContaining({ caseUuid: record.client_uuid }))
      expect(record.left_out?.closest_landmark).toMatchObject({ [accountOf(officer).id]: text })
    }
  }
  await passTime(play())
})
