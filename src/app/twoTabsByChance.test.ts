/*
 * Plays random days on which two tabs share a phone's storage, and checks that each officer is
 * told once of each finished case he had typed in, and of no other. `tabs` links the tabs by
 * storage events, `typed` records the entries and `told` the dialogs; the last assertion compares
 * the two. Tab, place and move are drawn from the seeded `chance`.
 */
import { AsyncResource } from 'node:async_hooks'
import { afterEach, expect, it, vi } from 'vitest'
import type { Router } from 'vue-router'
import { findAccount } from '@server/accounts'
import { casesOf, updateCase } from '@server/domain/cases'
import { referralsOf, storeScreening } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { seeds } from '@/testing/byChance'
import { passTime } from '@/testing/ownTime'
import type { Question } from '@/ui/dialogs'

/*
 * Two officers share a phone, each in a tab of his own, while a colleague elsewhere finishes some of their cases.
 * Whichever tab hears of it first, each is told in his own, and finds what he had typed.
 */

const FIELDS = { poe_secondary: 'closest_landmark', poe_admin: 'next_of_kin_name' } as const
const OFFICERS = ['poe_secondary', 'poe_admin'] as const
const PLACES = [0, 1, 2, 3]
const MOVES = 20

/** What each tab hears of the others, by its session. */
const tabs = new Map<Storage, { events: EventTarget; own: AsyncResource }>()
// Listeners must land on the tab that registers them, so the getter looks up the target by the
// current `sessionStorage`. Before a tab has joined it yields undefined, which callers using `?.`
// skip.
Object.defineProperty(globalThis, 'addEventListener', {
  configurable: true,
  get() {
    const events = tabs.get(sessionStorage)?.events
    return events?.addEventListener.bind(events)
  },
})
vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false }))

/** Whom each tab has told of which traveller. */
let told: string[]
vi.mock('@/ui/dialogs', () => ({
  async confirmDialog({ message }: Question) {
    // The dialog mock is shared by both tabs; the stored session tells whose tab is asking.
    const { username } = JSON.parse(sessionStorage.getItem('AUTH_DATA')!)
    told.push(`${username}: ${/Traveller \d/.exec(message!)}`)
  },
}))
vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))

/** From now on the other tabs hear of what this one stores. */
function joinTabs(): void {
  // Kept in a constant because the global may stand for another tab by the time something is
  // stored.
  const session = sessionStorage
  tabs.set(session, { events: new EventTarget(), own: new AsyncResource('tab') })
  const shared = localStorage
  function tellOthers(key: string): void {
    // As in a browser, the tab that writes gets no event itself. `runInAsyncScope` returns to the
    // async context in which the other tab joined, so its listeners run as that tab and not as the
    // writer.
    for (const [other, { events, own }] of tabs)
      if (other !== session)
        own.runInAsyncScope(() => events.dispatchEvent(Object.assign(new Event('storage'), { key })))
  }
  globalThis.localStorage = {
    ...shared,
    // Stores first and tells afterwards, so a listener that reads the key at once finds the new
    // text.
    setItem: (key: string, text: string) => (shared.setItem(key, text), tellOthers(key)),
    removeItem: (key: string) => (shared.removeItem(key), tellOthers(key)),
  }
}

const load = async () => {
  // Has to precede the imports: `signedInUser` registers listeners while it loads, and the tab
  // needs its event target by then.
  joinTabs()
  return {
    ...(await import('./followCaseNotices')),
    ...(await import('./signedInUser')),
    ...(await import('@/frames/referrals/queueChanges')),
    ...(await import('@/screens/secondary/form/createCaseForm')),
  }
}

let day: Day
afterEach(() => day.end())

it.each(seeds(4))('each officer hears in his own tab what became of his cases (seed %i)', async (seed) => {
  day = await beginDay(seed, '2026-03-02T08:00:00Z')
  told = []
  tabs.clear()
  const { chance, server } = day
  const { database } = server
  const pick = <T>(values: readonly T[]): T => values[Math.floor(chance() * values.length)]!
  const phone = createPhone({ chance, isOver: () => true, serve: (request) => server.answer(request) })
  const referrals = PLACES.map((place) => {
    // The screening reports symptoms, and the referral that comes of it is looked up by the
    // screening's id.
    const { screening } = storeScreening(database, {
      client_uuid: newUuid(),
      captured_by_user_id: findAccount(database, 'poe_primary')!.id,
      captured_at: new Date().toISOString(),
      gender: 'MALE',
      symptoms_present: 1,
      traveler_full_name: `Traveller ${place}`,
    })
    return referralsOf(database).where('screening_id', screening.id)[0]!
  })
  // Read afresh at each call, since cases appear and change during play; undefined as long as
  // nobody has opened one for that place.
  const caseAt = (place: number) => casesOf(database).where('referral_id', referrals[place]!.id)[0]

  async function openTab(username: (typeof OFFICERS)[number]) {
    const officer = { ...findAccount(database, username)!, _logged_in_at: 'now' }
    const page = await phone.openPage(officer, load)
    const lookAtQueue = () => page.whileOpen(() => page.takeOverQueueChanges(() => true))
    await page.whileOpen(async () => {
      page.restoreSignedInUser()
      page.followCaseNotices({} as Router)
    })
    await lookAtQueue()
    return { ...page, username, lookAtQueue }
  }

  /** What each officer typed last of each traveller. */
  const typed = new Map<string, string>()
  async function examine({ createCaseForm, username }: Awaited<ReturnType<typeof openTab>>, place: number) {
    const { state, _doInitPage, keepDraft } = createCaseForm({ tell: () => {}, leaveFor: () => {} })
    await _doInitPage(referrals[place]!.client_uuid, 'test')
    // Nothing can be typed in a view-only form, so no entry is noted and no message expected on
    // its account.
    if (state.viewOnly) return
    const entry = `${username}: Traveller ${place}`
    // The draft must come back as this officer left it, or empty on his first visit, whatever the
    // other tab did in between.
    expect(state.profile[FIELDS[username]], entry).toBe(typed.get(entry) ?? '')
    // A random number makes each entry different, so an outdated draft cannot pass for the latest.
    state.profile[FIELDS[username]] = `Typed ${chance()}`
    typed.set(entry, state.profile[FIELDS[username]])
    await keepDraft()
  }

  /** On another phone. */
  function finish(place: number): void {
    const held = caseAt(place)
    if (!held || held.case_status === 'DISPOSITIONED') return
    const traveler_full_name = `Traveller ${place}`
    // Finishing takes two updates, first to `IN_PROGRESS` and then to `DISPOSITIONED`. If the
    // first is not stored, the second is left out and the case stays open.
    const begun = updateCase(database, held, { case_status: 'IN_PROGRESS', traveler_full_name })
    const ending = { case_status: 'DISPOSITIONED', dispositioned_at: new Date().toISOString() }
    if ('stored' in begun) updateCase(database, begun.stored, ending)
  }

  async function play(): Promise<void> {
    const pages = [await openTab(OFFICERS[0]), await openTab(OFFICERS[1])]
    for (let move = 0; move < MOVES; move += 1) {
      const page = pick(pages)
      const place = pick(PLACES)
      // Three entries in five are `examine`, so most draws leave drafts that a later finish can
      // affect.
      const what = pick(['examine', 'examine', 'examine', 'finish', 'look'])
      if (what === 'examine') await page.whileOpen(() => examine(page, place))
      else if (what === 'finish') finish(place)
      else await page.lookAtQueue()
      await pause(chance() * 20_000)
    }
    // Only one tab looks at the end. The other has to hear of the last changes from it, and the
    // minute that follows gives the news time to arrive.
    await pick(pages).lookAtQueue()
    await pause(60_000)
  }
  await passTime(play())
  // The last character of an entry is its place, which works because places have one digit.
  const isFinished = (entry: string) => caseAt(Number(entry.at(-1)))!.case_status === 'DISPOSITIONED'
  // Both sides are sorted because the order of the dialogs depends on chance. A missing message
  // and a repeated one both fail here.
  expect(told.sort()).toEqual([...typed.keys()].filter(isFinished).sort())
})
