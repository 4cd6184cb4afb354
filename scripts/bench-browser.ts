/* What the production build costs in a browser whose processor is slowed four times. */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { gzipSync } from 'node:zlib'
import { chromium, type Page } from '@playwright/test'
import { openAs, signInCard, storedForOffline } from '../e2e/support'
import { startServer } from '../server/app'
import { storeYear } from './yearOnDevice'

/**
 * A multiplier for the browser's throttle, so 1 would be full speed and 4 lets the same work take
 * about four times as long.
 */
const SLOWED = 4
const STORED = 50_000
const IDLE_MS = 20_000

/**
 * Sorts the caller's own array in place, so pass a copy where the order still matters. Seven times
 * give index 3, the true middle; an even count gives the upper of the two middle values, so 1, 2,
 * 3, 4 yields 3. An empty list yields undefined in spite of the return type.
 */
export const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!
export const ms = (time: number) => `${time.toFixed(0)} ms`

/** The scripts that the page asks for before the sign-in card stands. */
async function firstDownload(page: Page, address: string): Promise<number> {
  const scripts: string[] = []
  // Listening starts before the page is opened, or the earliest scripts would be missed.
  page.on('response', (answer) => {
    if (answer.request().resourceType() === 'script') scripts.push(new URL(answer.url()).pathname)
  })
  await page.goto(address)
  await signInCard(page).waitFor()
  // Sizes come from compressing the built files, not from the network, so a build must stand in
  // `dist` under the working directory: `/assets/a.js` is read from `dist/assets/a.js`. Scripts
  // from other paths are left out of the sum.
  return scripts
    .filter((path) => path.startsWith('/assets/'))
    .reduce((sum, path) => sum + gzipSync(readFileSync(join('dist', path))).length, 0)
}

export async function slowed(page: Page): Promise<void> {
  // Throttling goes through the DevTools protocol, which ties this to Chromium. The session is
  // left open, so the slowing holds for whatever the caller measures next.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: SLOWED })
}

async function warmStart(page: Page, address: string): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 7; round += 1) {
    // Leaving for an empty page first makes each round a full start of the application.
    await page.goto('about:blank')
    const begun = performance.now()
    // `commit` returns as soon as the navigation is under way; it is `fill` that then waits until
    // the field can be edited. The measured time therefore ends at a field that takes input, not
    // at the load event.
    await page.goto(address, { waitUntil: 'commit' })
    await page.getByLabel('Username or email').fill('p')
    times.push(performance.now() - begun)
  }
  return median(times)
}

/** Counts every read of the database from now on. */
export const countReads = () => {
  // Playwright sends this function to the page as text, so it may use nothing from the module
  // around it. As an init script it runs again in each new document and the counter restarts at 0:
  // compare two readings only within one page load.
  const counter = { reads: 0 }
  Object.assign(window, { benchReads: counter })
  // Stores and indexes have separate prototypes, and each carries all seven methods. A call counts
  // as one read however many records it returns, and moving an open cursor on is not counted.
  for (const { prototype } of [IDBObjectStore, IDBIndex]) {
    for (const name of ['get', 'getAll', 'getKey', 'getAllKeys', 'count', 'openCursor', 'openKeyCursor']) {
      const read = (prototype as unknown as Record<string, (...args: unknown[]) => unknown>)[name]!
      Object.assign(prototype, {
        [name](this: unknown, ...args: unknown[]) {
          counter.reads += 1
          // The native method must get the original store or index as `this`; called without it,
          // it throws.
          return read.apply(this, args)
        },
      })
    }
  }
}
export const reads = (page: Page) =>
  page.evaluate(() => (window as unknown as { benchReads: { reads: number } }).benchReads.reads)

/** The time until an element changes, as the page itself measures it from the press of a button. */
const pressUntil = (page: Page, button: string, changed: string) =>
  page.evaluate(
    ([press, watched]) =>
      new Promise<number>((resolve) => {
        // Joins the text of all matches, so an element that is not there yet gives an empty string
        // and its arrival with text counts as a change.
        const text = () => [...document.querySelectorAll(watched!)].map((each) => each.textContent).join()
        const before = text()
        const begun = performance.now()
        // Any change in the body wakes the observer, so the text is compared again and unrelated
        // redraws are passed over. It is set up before the click, or a change made during the
        // click itself would be missed.
        new MutationObserver((_changes, observer) => {
          if (text() === before) return
          observer.disconnect()
          resolve(performance.now() - begun)
        }).observe(document.body, { childList: true, subtree: true, characterData: true })
        document.querySelector<HTMLElement>(press!)!.click()
      }),
    [button, changed],
  )

/** What a capture costs at least: one record written, and the five figures counted by index. */
const bareDatabase = (page: Page) =>
  page.evaluate(async () => {
    const done = (request: IDBRequest) =>
      new Promise<void>((resolve, reject) => {
        request.addEventListener('success', () => resolve())
        request.addEventListener('error', () => reject(request.error))
      })
    // Without a version number the database opens as the application left it, and no upgrade is
    // asked for.
    const opening = indexedDB.open('poe_offline_db')
    await done(opening)
    const db = opening.result
    const begun = performance.now()
    const writing = db.transaction('primary_screenings', 'readwrite').objectStore('primary_screenings')
    // Waits for the request, not for the commit of its transaction. The read below covers the same
    // store and cannot start until this write is finished, so the rest of the commit falls into
    // `count`. The old capture date keeps these extra records out of today's range.
    await done(writing.put({ client_uuid: crypto.randomUUID(), captured_at: '2000-01-01 00:00:00' }))
    const written = performance.now()
    // Dates are compared as text: `2026-03-01` sorts before `2026-03-01 00:00:00`, so the whole
    // UTC day falls within the bound.
    const today = IDBKeyRange.lowerBound(new Date().toISOString().slice(0, 10))
    const store = db.transaction('primary_screenings').objectStore('primary_screenings')
    await Promise.all([
      done(store.index('captured_at').getAll(today)),
      done(store.index('sync_status').count('UNSYNCED')),
      done(store.index('sync_status').count('FAILED')),
    ])
    const counted = performance.now()
    db.close()
    return { write: written - begun, count: counted - written }
  })

async function measureCapture(page: Page): Promise<void> {
  const cards: number[] = []
  const figures: number[] = []
  const bare = []
  for (let round = 0; round < 7; round += 1) {
    await page.goto('/PrimaryScreening')
    await page.getByRole('radio', { name: 'Entry' }).click()
    await page.getByRole('radio', { name: 'Female' }).click()
    await page.getByRole('radio', { name: 'No symptoms' }).click()
    // Lets the work set off by the three choices settle, so that it does not run into the measured
    // press.
    await page.waitForTimeout(1000)
    // Both watches must be running before the record is saved, hence the two calls together. The
    // second presses the body just to start its own clock for the figures.
    const [card, figure] = await Promise.all([
      pressUntil(page, '[aria-label="Capture record"]', '.result'),
      pressUntil(page, 'body', '.figures b'),
    ])
    cards.push(card)
    // The figures are charged with what comes after the card: a card at 120 ms and figures at 190
    // ms give 70 ms.
    figures.push(figure - card)
    bare.push(await bareDatabase(page))
  }
  const write = median(bare.map((each) => each.write))
  const count = median(bare.map((each) => each.count))
  console.log(
    `tap on save to the result card   ${ms(median(cards))} (at most 150; the bare write ${ms(write)})`,
  )
  console.log(
    `then the five figures            ${ms(median(figures))} (at most 100; the bare counts ${ms(count)})`,
  )
}

export async function benchBrowser(): Promise<void> {
  const dataDir = mkdtempSync(join(tmpdir(), 'port-health-bench-'))
  // Port 0 lets the system pick a free port, so the real address is known only from the started
  // server. The new data directory gives every run an empty start.
  const server = await startServer({ port: 0, dataDir })
  const address = server.address.replace('127.0.0.1', 'localhost')
  // `||` also falls back to the usual path when the variable is set but empty.
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
  try {
    const context = await browser.newContext({ viewport: { width: 390, height: 844 }, baseURL: address })
    // The runner's compiler names functions through this helper, in the page too.
    await context.addInitScript('globalThis.__name = (each) => each')
    const page = await context.newPage()
    const bytes = await firstDownload(page, address)
    console.log(`script before the first screen   ${(bytes / 1024).toFixed(0)} KB compressed (at most 450)`)
    await storedForOffline(page)
    // Comes after the download and the offline copy, which are not timed and would only take
    // longer. Everything timed below runs slowed.
    await slowed(page)
    console.log(`warm start to a usable sign-in   ${ms(await warmStart(page, address))} (at most 1500)`)

    // Affects documents loaded from here on, so the warm starts above ran without the counting
    // wrappers.
    await page.addInitScript(countReads)
    await openAs(page, 'poe_primary')
    await page.waitForTimeout(4000)
    await storeYear(page, { screenings: STORED, cases: 0, alerts: 0 })
    // Starts the application again on top of the stored year, with a counter at 0. The wait that
    // follows keeps the reads of the start itself out of the idle figure.
    await page.reload()
    await page.waitForTimeout(8000)
    const before = await reads(page)
    await page.waitForTimeout(IDLE_MS)
    console.log(
      `reads while nothing happens      ${(await reads(page)) - before} in ${IDLE_MS / 1000} s with ${STORED} screenings (none)`,
    )
    await measureCapture(page)
  } finally {
    // Runs after a failed measure too, or the browser and the server would outlive it. The browser
    // goes first, while its server still answers.
    await browser.close()
    await server.close()
  }
}

// Other benches import `median`, `ms` and `slowed` from here; the test keeps such an import from
// running the whole measurement.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await benchBrowser()
