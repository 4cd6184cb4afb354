import { expect, it, vi } from 'vitest'
import { accountsOf, findAccount } from '@server/accounts'
import { casesOf } from '@server/domain/cases'
import { referralsOf, storeScreening } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { seeds } from '@/testing/byChance'
import { OFFICERS, type Entry, type Officer, type Value } from '@/testing/caseEntries'
import { passTime } from '@/testing/ownTime'

/*
 * Chance lets two officers examine one traveller, each on a phone that is without a network now and then, and may have
 * gone to the next shift when the other one's news arrives. What one of them finds is in the case, and whoever finishes
 * it knows of it; otherwise it is told on his phone.
 */

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))

const load = async () => ({
  ...(await import('@/access/session')),
  ...(await import('@/core/pageEvents')),
  ...(await import('@/frames/referrals/queueChanges')),
  ...(await import('@/sync/caseNotices')),
  ...(await import('@/sync/engine')),
  ...(await import('./createCaseForm')),
})

/** The first screening's, which every form proposes, is nobody's finding. */
const NORMAL = 36.6
const fever = (value: unknown): Value => (Number(value) > NORMAL ? Number(value) : null)
const reading: Entry = {
  name: 'temperature_value',
  step: 2,
  enter: (form, chance) => form.enterTemperature(chance() < 0.5 ? 38.4 : 39.6),
  shown: ({ state }) => fever(state.vitals.temperature_value),
  held: (there) => fever(there.temperature_value),
}

const [first, second] = OFFICERS as [Officer, Officer]
const TEAM = [{ ...first, entries: [reading, ...first.entries] }, second]
const findingsOf = ({ entries }: Officer) => entries.filter(({ step }) => step > 1)
const FINDINGS = TEAM.flatMap(findingsOf)

/** What of these somebody has found. */
const foundOf = (entries: readonly Entry[], valueOf: (entry: Entry) => Value) =>
  entries.filter((entry) => ![null, 0, 'NO'].includes(valueOf(entry)))

async function examine({ chance, server }: Day): Promise<void> {
  const { database } = server
  const { id: captured_by_user_id, poe_code } = findAccount(database, 'poe_primary')!
  for (const { username } of OFFICERS)
    database.write(accountsOf(database).change({ ...findAccount(database, username)!, poe_code }))
  const { screening } = storeScreening(database, {
    client_uuid: newUuid(),
    captured_by_user_id,
    captured_at: new Date().toISOString(),
    gender: 'MALE',
    symptoms_present: 1,
    temperature_value: NORMAL,
    temperature_unit: 'C',
    traveler_full_name: 'John Roe',
  })
  const [referral] = referralsOf(database).where('screening_id', screening.id)

  async function work(officer: Officer) {
    const { network, openPage } = createPhone({ chance, isOver: () => true, serve: server.answer })
    const page = await openPage(findAccount(database, officer.username)!, load)
    const form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
    const own = findingsOf(officer)
    /** What he has found and saved, and what he saw when he finished the case. */
    let saved: Entry[] = []
    let seen = null as Entry[] | null
    /** What was told to whoever had the phone just then. */
    const heard: object[] = []

    async function save(): Promise<void> {
      for (const next of [form.saveStep1AndNext, form.saveStep2AndNext, form.saveStep3AndAnalyse])
        await next()
      if (!form.state.viewOnly) saved = foundOf(own, (entry) => entry.shown(form))
    }
    async function finish(): Promise<void> {
      await save()
      form.chooseDisposition('ISOLATED_ADMITTED')
      form.state.disposition.officer_notes = officer.username
      if (!form.isActionDone('ISOLATION_PRECAUTIONS')) form.toggleAction('ISOLATION_PRECAUTIONS')
      seen = foundOf(FINDINGS, (entry) => entry.shown(form))
      await form.dispositionCase()
    }
    await page.whileOpen(async () => {
      page.onPageEvent('case-notice', () => {
        heard.push(...page.caseNoticesFor(page.readSignedInUser().id))
      })
      await page.takeOverQueueChanges(() => true)
      await form._doInitPage(referral!.client_uuid, 'test')
      Object.assign(form.state.profile, {
        traveler_age_years: 34,
        traveler_nationality_country_code: 'QT',
        journey_start_country_code: 'QT',
        conveyance_type: 'LAND',
        arrival_datetime_input: '2026-03-01T14:05',
      })
      for (let count = 0; count < 8 && !seen && !form.state.viewOnly; count += 1) {
        await pause(chance() * 20_000)
        const next = chance()
        if (next < 0.3) network.onLine = !network.onLine
        else if (next < 0.7) own[Math.floor(chance() * own.length)]!.enter(form, chance)
        else if (next < 0.95) await save()
        else await finish()
      }
      if (!seen && !form.state.viewOnly && chance() < 0.5) await finish()
      if (chance() < 0.5)
        sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(database, 'poe_data_officer')))
      network.onLine = true
    })
    return { ...officer, page, heard, saved, seen: seen ?? [] }
  }
  const team = await Promise.all(TEAM.map(work))
  for (const { page } of [...team, ...team]) {
    await pause(200_000)
    await page.whileOpen(() => page.flushAll())
  }
  const there = casesOf(database).where('referral_id', referral!.id)[0]!
  const known = foundOf(FINDINGS, ({ held }) => held(there))
  for (const { username, heard, saved, seen } of team) {
    const lost = saved.filter((entry) => !known.includes(entry))
    const unseen = there.officer_notes === username ? known.filter((entry) => !seen.includes(entry)) : []
    const news = [...lost, ...unseen].map(({ name }) => name)
    if (news.length) expect(heard, `is told on the phone of ${username}, because of ${news}`).not.toEqual([])
  }
}

it.each(seeds(20))('loses no finding between two officers (seed %i)', async (seed) => {
  const day = await beginDay(seed, '2026-03-02T08:00:00Z')
  try {
    await passTime(examine(day))
  } finally {
    await day.end()
  }
})
