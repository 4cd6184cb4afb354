import { writeFileSync } from 'node:fs'
import { afterEach, expect, it, vi } from 'vitest'
import { accountsOf, findAccount } from '@server/accounts'
import { alertsOf } from '@server/domain/alerts'
import { casesOf, type ServerCase } from '@server/domain/cases'
import { referralsOf, screeningsOf, storeScreening } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import type { CaseSymptom } from '@/db/recordTypes'
import type { CaseItem } from '@/records/caseCopy'
import { riskWeight } from '@/records/alertRules'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { passTime } from '@/testing/ownTime'
import type { CaseForm } from './createCaseForm'
import { OFFICERS, type Entry, type Officer, type Value } from '@/testing/caseEntries'

/*
 * Officers work on the same travellers, on two phones, through a day on which everything goes wrong. A seed is a day:
 * it goes the same way each time. STORM_SEED=1,2,3 plays others; STORM_TRAIL=/tmp/day writes down what happened.
 */

const SEEDS = (process.env.STORM_SEED ?? '20260301,20260302').split(',').map(Number)
const TRAVELLERS = 10
const HOURS = 3
const HOUR = 3_600_000
const HIGH = riskWeight({ risk_level: 'HIGH' })

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.mock('node:crypto', async (original) => ({
  ...(await original<typeof import('node:crypto')>()),
  randomUUID: () => newUuid(),
}))

const load = async () => ({
  ...(await import('@/sync/engine')),
  ...(await import('@/sync/caseNotices')),
  ...(await import('@/db/operations')),
  ...(await import('@/db/merge')),
  ...(await import('@/records/primaryScreening')),
  ...(await import('@/core/http')),
  ...(await import('@/records/caseCopy')),
  ...(await import('@/records/caseState')),
  ...(await import('@/records/caseFields')),
  ...(await import('@/frames/referrals/queueChanges')),
  ...(await import('./createCaseForm')),
})

let day: Day
afterEach(() => day.end())

const signsIn = (rows: readonly object[]): string =>
  (rows as readonly CaseSymptom[])
    .filter(({ is_present }) => is_present === 1)
    .map(({ symptom_code }) => symptom_code)
    .sort()
    .join()

interface Ending {
  username: string
  notes: string
  /** The signs that he decided on. */
  signs: string
  isAlarming: boolean
  at: number
}

/** What the officers have entered, and what is found of it. */
function createLedger(note: (line: string) => void) {
  const allowed = new Map<string, Set<Value>>()
  const faults: string[] = []
  const blame = (fault: string) => {
    note(`!!! ${fault}`)
    faults.push(fault)
  }
  /** What may be found of an entry: what was entered last, saved or not. */
  function allowedOf(traveller: string, { name }: Entry): Set<Value> {
    const key = `${traveller} ${name}`
    if (!allowed.has(key)) allowed.set(key, new Set([null]))
    return allowed.get(key)!
  }
  const endings: Ending[] = []
  return { faults, blame, allowedOf, endings }
}
type Ledger = ReturnType<typeof createLedger>

const travellerIn = ({ state }: CaseForm) => state.profile.traveler_full_name

/** What an officer does to one traveller, through an open form. */
function workOn(form: CaseForm, { username, entries }: Officer, { blame, allowedOf, endings }: Ledger) {
  const { state } = form
  const say = (what: string) => day.note(`${username} ${what} ${travellerIn(form)}`)

  /** Nothing that he typed is gone, and nothing that he cleared is back. */
  function look(when: string): void {
    for (const entry of state.viewOnly ? [] : entries) {
      const values = allowedOf(travellerIn(form), entry)
      const shown = entry.shown(form)
      if (values.has(shown)) continue
      blame(`${username} finds ${entry.name} of ${travellerIn(form)} ${when} as ${shown}, not ${[...values]}`)
      values.add(shown)
    }
  }

  function type(): void {
    if (state.viewOnly) return
    const entry = entries[Math.floor(day.chance() * entries.length)]!
    entry.enter(form, day.chance)
    allowedOf(travellerIn(form), entry).add(entry.shown(form))
    say(`enters ${entry.name} ${entry.shown(form)} of`)
  }

  async function save(what: string, saved: readonly Entry[], press: () => Promise<void>): Promise<void> {
    const before = saved.map((entry) => [entry, entry.shown(form)] as const)
    const { caseRecord, viewOnly } = state
    say(`saves ${what} of`)
    await press()
    if (state.caseRecord === caseRecord || state.viewOnly !== viewOnly) return
    for (const [entry, stored] of before) {
      const values = allowedOf(travellerIn(form), entry)
      values.clear()
      // He may have gone on typing meanwhile.
      values.add(stored).add(entry.shown(form))
    }
    look('after saving')
  }

  function saveStep(step: 1 | 2 | 3): Promise<void> {
    Object.assign(state.profile, {
      traveler_age_years: 34,
      traveler_nationality_country_code: 'QT',
      journey_start_country_code: 'QT',
      conveyance_type: 'LAND',
      arrival_datetime_input: '2026-03-01T14:05',
    })
    const { saveStep1AndNext, saveStep2AndNext, saveStep3AndAnalyse } = form
    const press = [saveStep1AndNext, saveStep2AndNext, saveStep3AndAnalyse][step - 1]!
    return save(
      `step ${step}`,
      entries.filter((entry) => entry.step === step),
      press,
    )
  }

  async function end(): Promise<void> {
    for (const step of [1, 2, 3] as const) await saveStep(step)
    if (state.viewOnly) return
    const at = day.now()
    const notes = `${travellerIn(form)} by ${username} at ${at}`
    form.chooseDisposition('ISOLATED_ADMITTED')
    state.disposition.officer_notes = notes
    if (!form.isActionDone('ISOLATION_PRECAUTIONS')) form.toggleAction('ISOLATION_PRECAUTIONS')
    await save('the ending', entries, form.dispositionCase)
    if (state.caseRecord?.officer_notes !== notes) return
    say('has ended')
    const signs = signsIn(Object.values(state.symptoms))
    endings.push({ username, notes, at, signs, isAlarming: form.ruleBasedAlert.value !== null })
  }
  return { say, look, type, saveStep, end }
}

it.each(SEEDS)(
  'keeps what officers enter of the same travellers (seed %i)',
  async (seed) => {
    day = await beginDay(seed, '2026-03-02T08:00:00Z')
    const { chance, server, note } = day
    const { database } = server
    const ledger = createLedger(note)
    const { faults, blame, allowedOf, endings } = ledger
    const accountOf = ({ username }: Officer) => findAccount(database, username)!
    // All work at one point of entry.
    const { id: _id, username: _name, ...station } = accountOf(OFFICERS[0]!)
    for (const officer of OFFICERS)
      database.write(accountsOf(database).change({ ...accountOf(officer), poe_code: station.poe_code }))

    const cases = casesOf(database)
    /** Each case as it ended first. */
    const endedAs = new Map<number, string>()
    const endingOf = ({ record_version: _version, updated_at: _time, ...held }: ServerCase) =>
      JSON.stringify(held)
    let isCalm = false
    /** What the server refused once without a reason. */
    const refused = new Set<string>()
    const refuse = (path: string) => {
      refused.add(path)
      return Response.json({ success: false, message: 'Not now' }, { status: chance() < 0.5 ? 409 : 200 })
    }
    const serveFor = (phone: number) => async (request: Request) => {
      const path = request.url.replace(/.*\/api/, '')
      const answer = !isCalm && chance() < 0.04 ? refuse(path) : await server.answer(request)
      note(`  phone ${phone}: ${request.method} ${path} ${answer.status}`)
      for (const held of cases.all()) {
        if (held.case_status !== 'DISPOSITIONED') continue
        if (!endedAs.has(held.id)) note(`  case ${held.id} has ended: ${held.officer_notes}`)
        if (!endedAs.has(held.id)) endedAs.set(held.id, endingOf(held))
        if (endedAs.get(held.id) === endingOf(held)) continue
        // An ending that went out unseen brings its findings afterwards.
        const isUnseen = [...refused].some((path) => path.startsWith(`/screening-records/${held.id}?`))
        if (!isUnseen) blame(`Case ${held.id} was changed after its end`)
        endedAs.set(held.id, endingOf(held))
      }
      return answer
    }
    const phones = [0, 2 * HOUR].map((clockErrorMs, phone) =>
      createPhone({ chance, isOver: () => isCalm, serve: serveFor(phone), clockErrorMs }),
    )
    const openPage = (officer: Officer) => phones[officer.phone]!.openPage(accountOf(officer), load)
    type Page = Awaited<ReturnType<typeof openPage>>

    let travellers = 0
    /** A feverish traveller comes, to this phone or to another one. */
    async function screenNext(page: Page, officer: Officer): Promise<void> {
      const name = `Traveller ${travellers}`
      travellers += 1
      const { id: captured_by_user_id } = accountOf(officer)
      if (chance() < 0.5)
        await page.captureScreening(accountOf(officer), {
          direction: 'ENTRY',
          gender: 'MALE',
          temperature: '39.1',
          symptomsPresent: true,
          name,
          signs: [],
        })
      else
        storeScreening(database, {
          client_uuid: newUuid(),
          captured_by_user_id,
          captured_at: new Date().toISOString(),
          gender: 'MALE',
          symptoms_present: 1,
          temperature_value: 39.1,
          temperature_unit: 'C',
          traveler_full_name: name,
        })
    }

    async function visitTraveller(
      page: Page,
      officer: Officer,
      standing: Map<string, CaseForm>,
    ): Promise<void> {
      const referrals = await page.dbGetAll('notifications')
      const open = referrals.filter(({ status }) => status !== 'CLOSED')
      const choice = open.length && chance() < 0.9 ? open : referrals
      const uuid = choice[Math.floor(chance() * choice.length)]?.client_uuid
      if (!uuid) return
      let form = standing.get(uuid)
      if (!form || chance() < 0.4) {
        await form?.keepDraft()
        form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
        standing.set(uuid, form)
      }
      await form._doInitPage(uuid, 'test')
      const { say, look, type, saveStep, end } = workOn(form, officer, ledger)
      say(`opens case ${form.state.caseRecord?.id} of`)
      if (form.state.viewOnly || !form.state.caseRecord) return void standing.delete(uuid)
      look('at opening')
      for (let more = chance() * 4; more > 0; more -= 1) {
        await pause(chance() * 1500)
        look('while typing')
        type()
      }
      const next = chance()
      if (next < 0.05) await end()
      else if (next < 0.8) {
        const saving = saveStep(([1, 2, 3] as const)[Math.floor(chance() * 3)]!)
        for (let more = chance() * 3; more > 1; more -= 1) {
          await pause(chance() * 300)
          type()
        }
        await saving
      }
    }

    /** The register lists cases without what they consist of. */
    async function readRegister(page: Page, officer: Officer): Promise<void> {
      const query = { user_id: accountOf(officer).id, per_page: 50 }
      const answer = await page.requestJson('/screening-records', { query, timeoutMs: 8000 })
      await page.storeCaseItems(page.listedIn<CaseItem>(answer)?.items ?? [])
    }

    async function work(page: Page, officer: Officer): Promise<void> {
      const { network } = phones[officer.phone]!
      const standing = new Map<string, CaseForm>()
      while (day.hours() < HOURS) {
        await pause(chance() * 60_000)
        if (chance() < 0.15) network.onLine = !network.onLine
        if (network.onLine) await page.takeOverQueueChanges(() => network.onLine)
        if (chance() < 0.5) void page.flushAll()
        if (chance() < 0.2) await readRegister(page, officer)
        if (travellers < TRAVELLERS && chance() < 0.1) await screenNext(page, officer)
        await visitTraveller(page, officer, standing)
      }
      for (const form of standing.values()) await form.keepDraft()
    }

    async function spendDay(officer: Officer): Promise<Page> {
      for (;;) {
        const page = await openPage(officer)
        await page.whileOpen(() => work(page, officer))
        if (!page.isClosed()) return page
        note(`${officer.username} has lost the page`)
      }
    }

    /** Nothing waits on a phone, and each case is there as the server holds it. */
    async function comparePhone(page: Page, { phone }: Officer): Promise<void> {
      const waiting = (await page.getPendingCounts()).filter(({ pending }) => pending > 0)
      if (waiting.length) blame(`Phone ${phone} still holds ${JSON.stringify(waiting)}`)
      const shown = new Set<string>()
      for (const { client_uuid } of await page.dbGetAll('notifications')) {
        const form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
        await form._doInitPage(client_uuid, 'test')
        const { caseRecord } = form.state
        if (!caseRecord) continue
        shown.add(caseRecord.client_uuid)
        const lists = page.SENT_LIST_NAMES.map(async (name) => [
          name,
          await page.dbGetByIndex(page.CASE_LISTS[name], 'secondary_screening_id', caseRecord.client_uuid),
        ])
        const here = page.stateOf(caseRecord, Object.fromEntries(await Promise.all(lists)))
        const [there] = cases.where('client_uuid', caseRecord.client_uuid)
        const differing = page.changedFields(here, page.toldState((there ?? {}) as never))
        if (differing.length) blame(`Phone ${phone} has other ${differing} of ${travellerIn(form)}`)
      }
      const held = await page.dbGetAll('secondary_screenings')
      if (held.length !== shown.size)
        blame(`Phone ${phone} holds ${held.length} cases, and shows ${shown.size}`)
    }

    /** What each of them entered is there, or he has heard why not. */
    async function judgeEntries(traveller: string, there: ServerCase, page: Page, officer: Officer) {
      const { username, entries } = officer
      const notices = await page.whileOpen(async () => page.caseNoticesFor(accountOf(officer).id))
      const heard = notices!.filter(({ caseUuid }) => caseUuid === there.client_uuid).map(({ kind }) => kind)
      const own = endings.filter(({ notes }) => notes.startsWith(`${traveller} by ${username} `))
      const lost = entries.filter((entry) => !allowedOf(traveller, entry).has(entry.held(there)))
      const isOvertaken = own.some(({ notes }) => notes !== there.officer_notes)
      if ((lost.length || isOvertaken) && !heard.includes('overtaken'))
        blame(`${username} has lost ${lost.map(({ name }) => name)} of ${traveller}, and heard ${heard}`)
      const signs = signsIn(there.symptoms)
      const decided = own.find(({ notes }) => notes === there.officer_notes)
      if (decided && decided.signs !== signs && !heard.includes('decided-without'))
        blame(`${username} ended ${traveller} on ${decided.signs}, there is ${signs}, and he heard ${heard}`)
    }

    function judgeAlerts(there: ServerCase): void {
      const alerts = alertsOf(database).where('case_id', there.id)
      const ending = endings.find(({ notes }) => notes === there.officer_notes)
      const own = alerts.filter(({ alert_details }) => alert_details === there.officer_notes)
      if (own.length !== (ending?.isAlarming ? 1 : 0)) blame(`${own.length} alerts of ${there.officer_notes}`)
      for (const { risk_level, alert_details, created_at } of alerts) {
        const raised = endings.find(({ notes }) => notes === alert_details)!
        // A danger is not kept back where its case can't get through.
        const isFree =
          refused.has(`/secondary-screenings/${there.id}/sync`) ||
          Date.parse(`${created_at.replace(' ', 'T')}Z`) - raised.at > 60_000
        // An ending below that may have raised none.
        const isCovered = riskWeight(there) >= HIGH && riskWeight({ risk_level }) <= riskWeight(there)
        if (raised !== ending && !isFree && isCovered)
          blame(`${there.officer_notes} ended it, and there is an alert of ${alert_details}`)
      }
    }

    async function judge(pages: readonly Page[]): Promise<void> {
      for (const screening of screeningsOf(database).all()) {
        const traveller = screening.traveler_full_name!
        const [referral, ...more] = referralsOf(database).where('screening_id', screening.id)
        const [there, ...others] = cases.where('referral_id', referral!.id)
        if (more.length || others.length) blame(`${traveller} has more than one referral or case`)
        if (!there) continue
        const isEnded = there.case_status === 'DISPOSITIONED'
        if (isEnded !== endings.some(({ notes }) => notes === there.officer_notes))
          blame(`${traveller} has an ending that nobody made, or lacks one`)
        if (isEnded !== (referral!.status === 'CLOSED'))
          blame(`The referral of ${traveller} is ${referral!.status}`)
        for (const [at, page] of pages.entries()) await judgeEntries(traveller, there, page, OFFICERS[at]!)
        if (isEnded) judgeAlerts(there)
      }
    }

    async function play(): Promise<void> {
      const pages = await Promise.all(OFFICERS.map(spendDay))
      note('calm')
      isCalm = true
      for (const { network } of phones) network.onLine = true
      for (let round = 0; round < 5; round += 1)
        for (const page of pages) {
          await pause(200_000)
          await page.whileOpen(async () => {
            await page.takeOverQueueChanges(() => true)
            await page.flushAll()
          })
        }
      for (const [at, page] of pages.entries()) await page.whileOpen(() => comparePhone(page, OFFICERS[at]!))
      await judge(pages)
    }
    await passTime(play())
    if (process.env.STORM_TRAIL) writeFileSync(`${process.env.STORM_TRAIL}${seed}.txt`, day.trail.join('\n'))
    expect(faults).toEqual([])
    expect(endedAs.size).toBeGreaterThan(TRAVELLERS / 2)
  },
  120_000,
)
