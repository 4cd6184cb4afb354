/* What a year of records costs on the device of a busy post, whose processor is slowed four times. */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from '@playwright/test'
import { openAs } from '../e2e/support'
import { startServer } from '../server/app'
import { median, ms, slowed } from './bench-browser'
import { storeYear, YEAR } from './yearOnDevice'

const ROUNDS = 5
/** Long enough for all that a start looks through. */
const SETTLED_MS = 30_000
const READ_EVERY_MS = 100

interface Observed {
  /** When an element was first drawn, by selector. */
  seen: Record<string, number>
  /** Long tasks since they were last asked for. */
  tasks: number[]
  /** How long each small read of the database took, and when it began. */
  reads: { at: number; took: number }[]
}
declare global {
  interface Window {
    benchObserved: Observed
  }
}

/** Notes in each new page when the watched elements appear, which tasks are long, and what a small read costs. */
const observe = (watched: readonly string[]) => {
  const observed: Observed = { seen: {}, tasks: [], reads: [] }
  window.benchObserved = observed
  new MutationObserver(() => {
    for (const selector of watched)
      if (!(selector in observed.seen) && document.querySelector(selector))
        observed.seen[selector] = performance.now()
  }).observe(document, { childList: true, subtree: true })
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) observed.tasks.push(duration)
  }).observe({ entryTypes: ['longtask'] })
}

/** Reads one referral again and again from now on, as a tap on it would. */
const readAgainAndAgain = async (everyMs: number) => {
  const { reads } = window.benchObserved
  const opening = indexedDB.open('poe_offline_db')
  await new Promise((resolve) => opening.addEventListener('success', resolve))
  const db = opening.result
  db.addEventListener('versionchange', () => db.close())
  const read = () => {
    const at = performance.now()
    const request = db.transaction('notifications').objectStore('notifications').get('none')
    request.addEventListener('success', () => {
      reads.push({ at, took: performance.now() - at })
      setTimeout(read, everyMs)
    })
  }
  read()
}

const STANDS = '.page-header h1'

/** From the page standing until an element is there, opened by a start. */
async function afterStart(page: Page, address: string, awaited: string): Promise<number> {
  await page.goto(address)
  await page.locator(awaited).first().waitFor({ timeout: 120_000 })
  const { seen } = await page.evaluate(() => window.benchObserved)
  return seen[awaited]! - seen[STANDS]!
}

async function measureStarts(page: Page): Promise<void> {
  for (const [name, address, awaited, wanted] of [
    ['screening report', '/primary-screening/report', FIGURES, 1000],
    ['case report', '/secondary-screening/report', FIGURES, 1000],
    ['dashboard', '/screening-dashboard', FIGURES, 1000],
    ['"My Activity"', '/profile', FIGURES, 300],
  ] as const) {
    const times: number[] = []
    for (let round = 0; round < ROUNDS; round += 1) times.push(await afterStart(page, address, awaited))
    const worst = Math.max(...times)
    console.log(
      `${name.padEnd(32)} ${ms(median(times))}, at worst ${ms(worst)} after the page stands (at most ${wanted})`,
    )
  }
}

async function measureReads(page: Page): Promise<void> {
  await page.goto('/home')
  await page.locator(STANDS).first().waitFor()
  await page.evaluate(readAgainAndAgain, READ_EVERY_MS)
  await page.waitForTimeout(2 * SETTLED_MS)
  const { reads } = await page.evaluate(() => window.benchObserved)
  const turn = reads[0]!.at + SETTLED_MS
  const [early, late] = [reads.filter(({ at }) => at < turn), reads.filter(({ at }) => at >= turn)].map(
    (some) => some.map(({ took }) => took),
  )
  console.log(
    `small read right after a start   ${ms(median(early!))}, at worst ${ms(Math.max(...early!))}; ` +
      `later ${ms(median(late!))}, at worst ${ms(Math.max(...late!))}`,
  )
}

/** The rows after a search is taken back, and the longest task until they all stand. */
async function measureCleared(page: Page, name: string, address: string, sought: string): Promise<void> {
  await page.goto(address)
  await page.locator('.rows article').first().waitFor({ timeout: 120_000 })
  await page.waitForTimeout(SETTLED_MS)
  const times: number[] = []
  const longest: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    await page.locator('input[type=search]').fill(sought)
    await page.waitForTimeout(3000)
    times.push(
      await page.evaluate(
        () =>
          new Promise<number>((resolve) => {
            const rows = () => document.querySelectorAll('.rows article').length
            const before = rows()
            const begun = performance.now()
            window.benchObserved.tasks = []
            new MutationObserver((_changes, observer) => {
              if (rows() <= before) return
              observer.disconnect()
              requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
            }).observe(document.body, { childList: true, subtree: true })
            document.querySelector<HTMLElement>('.search button')!.click()
          }),
      ),
    )
    await page.waitForTimeout(3000)
    longest.push(Math.max(0, ...(await page.evaluate(() => window.benchObserved.tasks))))
  }
  console.log(
    `${`search cleared, ${name}`.padEnd(32)} ${ms(median(times))} to the rows (at most 300), ` +
      `longest task ${ms(median(longest))}, at worst ${ms(Math.max(...longest))} (at most 100)`,
  )
}

const FIGURES = '.page-content .tiles'

const server = await startServer({ port: 0, dataDir: mkdtempSync(join(tmpdir(), 'port-health-bench-')) })
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
try {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    baseURL: server.address.replace('127.0.0.1', 'localhost'),
  })
  // The runner's compiler names functions through this helper, in the page too.
  await context.addInitScript('globalThis.__name = (each) => each')
  await context.addInitScript(observe, [STANDS, FIGURES])
  const page = await context.newPage()
  await openAs(page, 'screener')
  await page.waitForTimeout(2000)
  await storeYear(page)
  const { screenings, cases, alerts } = YEAR
  console.log(`with ${screenings} screenings, ${cases} cases and ${alerts} alerts on the device`)
  await slowed(page)
  await measureReads(page)
  await measureStarts(page)
  await measureCleared(page, 'screenings', '/primary-screening/records', 'traveller 9999')
  await measureCleared(page, 'cases', '/secondary-screening/records', 'traveller 9999')
} finally {
  await browser.close()
  await server.close()
}
