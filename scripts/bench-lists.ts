/* What it costs to open a long list, and to leave it open, in a browser whose processor is slowed four times. */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from '@playwright/test'
import { openAs } from '../e2e/support'
import { startServer, type RunningServer } from '../server/app'
import { findAccount } from '../server/accounts'
import { referralsOf, storeScreening } from '../server/domain/screenings'
import { toRecordTime } from '../src/core/recordTime'
import { countReads, median, ms, reads, slowed } from './bench-browser'

const REFERRALS = 5000
/**
 * Must stay below the number of referrals, or none would be closed.
 */
const WAITING = 200
const CASES = 20_000
const IDLE_MS = 20_000
const ROUNDS = 7

/** Travellers of two months, of whom the latest still wait. */
function storeReferrals({ database }: RunningServer): void {
  // The account has to exist in the new database already; without it the next lines fail on
  // `officer.id`.
  const officer = findAccount(database, 'poe_primary')!
  for (let at = 0; at < REFERRALS; at += 1) {
    // One traveller each quarter of an hour, going back in time: the first is 15 minutes old, the
    // last of 5000 about 52 days. A low number therefore means a recent traveller, which the
    // choice of status below relies on.
    const time = toRecordTime(new Date(Date.now() - (at + 1) * 900_000))
    const { referral } = storeScreening(database, {
      client_uuid: crypto.randomUUID(),
      captured_by_user_id: officer.id,
      traveler_direction: 'ENTRY',
      gender: at % 2 ? 'FEMALE' : 'MALE',
      traveler_full_name: `Traveller ${at}`,
      temperature_value: 36 + (at % 40) / 10,
      temperature_unit: 'C',
      symptoms_present: 1,
      captured_at: time,
    })
    const status = at < WAITING ? 'OPEN' : 'CLOSED'
    // Every screening here reports symptoms, and the code counts on getting a referral back for
    // it. Status and both times are then set in a second write, so that the referral is as old as
    // its screening.
    const change = { ...referral!, status, created_at: time, updated_at: time } as const
    database.write(referralsOf(database).change(change))
  }
}

/** As the queue's own copies: it pulls no more than the newest thousand. */
const copyReferrals = (page: Page) =>
  page.evaluate(async () => {
    // Works only in a page that has signed in, as the queue is asked for by the user's id.
    const user = JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}')
    const opening = indexedDB.open('poe_offline_db')
    await new Promise((resolve) => opening.addEventListener('success', resolve))
    // The number of pages is known only from the first answer, so the loop starts with one and is
    // extended by `pages`: an answer of 5 gives five requests of up to 200 rows.
    for (let page = 1, pages = 1; page <= pages; page += 1) {
      const answer = await fetch(
        `/api/referral-queue?user_id=${user.id}&status=ALL&per_page=200&page=${page}`,
      )
      const { data } = await answer.json()
      pages = data.pages
      // Opened after the answer has been read. A transaction closes itself when it has no request
      // pending, so it would not survive waiting for the network.
      const transaction = opening.result.transaction('notifications', 'readwrite')
      for (const item of data.items)
        transaction.objectStore('notifications').put({
          ...item,
          id: item.notification_id,
          server_id: item.notification_id,
          primary_screening_id: item.primary_uuid,
          notification_type: 'SECONDARY_REFERRAL',
          sync_status: 'SYNCED',
          synced_at: item.updated_at,
          last_synced_record_version: item.record_version,
        })
      // The rows are stored for certain only when the transaction completes, not when the last
      // `put` is called.
      await new Promise((resolve) => transaction.addEventListener('complete', resolve))
    }
    opening.result.close()
  })

/** Fills the device's own database with cases that the server has already. */
const storeCases = (page: Page, count: number) =>
  page.evaluate(async (total) => {
    const db = await new Promise<IDBDatabase>((resolve, reject) => {
      const opening = indexedDB.open('poe_offline_db')
      opening.onsuccess = () => resolve(opening.result)
      opening.onerror = () => reject(opening.error)
    })
    const user = JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}')
    // Dealt out in turn by the remainder of nine, so case 8 has no risk level and case 9 is LOW
    // again.
    const risks = ['LOW', 'LOW', 'MEDIUM', 'LOW', 'HIGH', 'MEDIUM', 'LOW', 'CRITICAL', null]
    // Batches keep a single transaction from holding all the records: 20,000 cases take four.
    // `Math.min` cuts the last one short, so a total of 12,000 ends with 2000.
    for (let from = 0; from < total; from += 5000) {
      const transaction = db.transaction('secondary_screenings', 'readwrite')
      for (let at = from; at < Math.min(total, from + 5000); at += 1) {
        // Half an hour between cases, so 20,000 of them reach back about 416 days. The ISO time is
        // cut to the form `2026-03-01 14:05:00`, in UTC.
        const time = new Date(Date.now() - at * 1_800_000).toISOString().slice(0, 19).replace('T', ' ')
        transaction.objectStore('secondary_screenings').put({
          client_uuid: crypto.randomUUID(),
          id: at + 1,
          server_id: at + 1,
          country_code: user.country_code,
          district_code: user.district_code,
          poe_code: user.poe_code,
          notification_id: crypto.randomUUID(),
          primary_screening_id: crypto.randomUUID(),
          opened_by_user_id: user.id,
          device_id: 'Halvren-BENCH',
          platform: 'WEB',
          sync_status: 'SYNCED',
          sync_attempt_count: 1,
          record_version: 4,
          last_synced_record_version: 4,
          created_at: time,
          updated_at: time,
          opened_at: time,
          dispositioned_at: time,
          case_status: 'DISPOSITIONED',
          traveler_full_name: `Traveller ${at}`,
          traveler_gender: at % 2 ? 'FEMALE' : 'MALE',
          traveler_age_years: at % 90,
          temperature_value: 37.9,
          temperature_unit: 'C',
          risk_level: risks[at % risks.length],
          syndrome_classification: 'ACUTE_FEBRILE_ILLNESS',
          final_disposition: 'RELEASED_UNDER_FOLLOWUP',
          officer_notes: 'Rested for an hour, then went on by bus.',
        })
      }
      // Handlers may be set after the `put` calls, because the events arrive in a later task.
      // Waiting here finishes one batch before the next begins.
      await new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve()
        transaction.onerror = () => reject(transaction.error)
      })
    }
    db.close()
  }, count)

/** From the tap on home's way to a list until its first card stands there. */
const openFromHome = (page: Page, way: string, card: string) =>
  page.evaluate(
    ([words, row]) =>
      new Promise<number>((resolve) => {
        // Takes the first button whose text contains the words, so they must not occur in an
        // earlier one. If none is found, the click below throws and the promise is rejected.
        const button = [...document.querySelectorAll('button')].find((each) =>
          each.textContent?.includes(words!),
        )
        const begun = performance.now()
        // Watches before the click, and stops at the first row: the time is that of the first
        // card, not of the complete list.
        new MutationObserver((_changes, observer) => {
          if (!document.querySelector(row!)) return
          observer.disconnect()
          // The frame callback still runs before painting; the timer set in it lets the frame be
          // drawn before the clock is read.
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
        }).observe(document.body, { childList: true, subtree: true })
        button!.click()
      }),
    [way, card],
  )

interface List {
  name: string
  /** The words on home that lead there. */
  way: string
  /**
   * A selector for one row of the list. It must match nothing on home, or the wait would end too
   * early.
   */
  card: string
  holds: string
  /**
   * Words for the printed line, telling how many reads are to be expected; nothing is checked
   * against them.
   */
  idle: string
}

const QUEUE: List = {
  name: 'tap to the referral queue',
  way: 'Open Referrals',
  card: '#queue-board article',
  holds: `${REFERRALS} referrals`,
  idle: 'a few keys at each poll',
}
const CASE_REGISTER: List = {
  name: 'tap to the case register',
  way: 'Case Records',
  card: '.rows article',
  holds: `${CASES} cases`,
  idle: 'none',
}

async function measure(page: Page, { name, way, card, holds, idle }: List): Promise<void> {
  const first: number[] = []
  const again: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    // Loads the whole application anew, so the opening that follows is the one after a start.
    // Going back in the history and tapping again then gives the second figure, for a list opened
    // before.
    await page.goto('/home')
    await page.waitForTimeout(4000)
    first.push(await openFromHome(page, way, card))
    // Lets the list finish its own work before it is left, so that this does not weigh on the
    // second opening.
    await page.waitForTimeout(4000)
    await page.goBack()
    await page.waitForTimeout(1000)
    again.push(await openFromHome(page, way, card))
    await page.waitForTimeout(4000)
  }
  // The repeated opening is printed first and the one after a start second, the reverse of the
  // order in which they are measured.
  console.log(
    `${name.padEnd(32)} ${ms(median(again))}, ${ms(median(first))} after a start, with ${holds} (at most 300)`,
  )
  // The last round leaves the list open. This pause keeps its late loading out of the reads
  // counted next, and both readings come from the same page, where the counter is not reset.
  await page.waitForTimeout(10_000)
  const before = await reads(page)
  await page.waitForTimeout(IDLE_MS)
  console.log(
    `reads while it stays open        ${(await reads(page)) - before} in ${IDLE_MS / 1000} s (${idle})`,
  )
}

const server = await startServer({ port: 0, dataDir: mkdtempSync(join(tmpdir(), 'port-health-bench-')) })
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
try {
  // Written straight into the server's database before the page signs in, so the referrals are
  // there when the device first asks.
  storeReferrals(server)
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    baseURL: server.address.replace('127.0.0.1', 'localhost'),
  })
  await context.addInitScript('globalThis.__name = (each) => each')
  const page = await context.newPage()
  // Has to come before the application is first opened, since methods are wrapped only in
  // documents loaded afterwards.
  await page.addInitScript(countReads)
  await openAs(page, 'poe_secondary')
  await page.waitForTimeout(2000)
  // Needs the session from signing in, and comes before the slowing because filling the store is
  // not measured.
  await copyReferrals(page)
  await slowed(page)
  await measure(page, QUEUE)
  // Added after the queue has been measured, so 20,000 cases do not weigh on its figures. The next
  // measure starts by loading home, which brings the application up with them in place.
  await storeCases(page, CASES)
  await measure(page, CASE_REGISTER)
} finally {
  await browser.close()
  await server.close()
}
