/* How soon the case form answers its officer, drawn, on a processor that is slowed four times. */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from '@playwright/test'
import { button, fillProfile, openCase, refer } from '../e2e/caseSteps'
import { openAs } from '../e2e/support'
import { startServer } from '../server/app'
import { median, ms, slowed } from './bench-browser'

const SIGNS = [
  'Chills / Rigors',
  'Fatigue',
  'Cough',
  'Sore Throat',
  'Nausea',
  'Vomiting',
  'Bleeding',
  'Headache',
]
const ROUNDS = 5

/** From the press of a button until the page has drawn what it changes. */
const pressUntilDrawn = (page: Page, pressed: string, change: string) =>
  page.evaluate(
    async ([press, expected]) => {
      // The watch is in place before the click. Its target must be absent or hidden until then,
      // since a target already on show would end the wait at the first unrelated change.
      const changed = new Promise<void>((resolve) => {
        new MutationObserver((_changes, observer) => {
          // `offsetParent` is null while an element or one of its ancestors has `display: none`,
          // so being in the document is not enough. It is also null for fixed elements, which
          // makes those unfit as a target.
          if (!document.querySelector<HTMLElement>(expected!)?.offsetParent) return
          observer.disconnect()
          resolve()
        }).observe(document.body, { attributes: true, childList: true, subtree: true })
      })
      const begun = performance.now()
      document.querySelector<HTMLElement>(press!)!.click()
      await changed
      // A message comes right after the frame, before whatever the page has put off until then.
      await new Promise((drawn) => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = drawn
        // Frame callbacks run before the browser paints. The message posted from one is handled as
        // a later task, so the clock stops after the drawing and not just before it.
        requestAnimationFrame(() => port2.postMessage(null))
      })
      return performance.now() - begun
    },
    [pressed, change],
  )

/**
 * Everything from here runs as soon as the module is loaded; importing it would start a server and
 * a browser.
 */
const server = await startServer({ port: 0, dataDir: mkdtempSync(join(tmpdir(), 'port-health-bench-')) })
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
try {
  const baseURL = server.address.replace('127.0.0.1', 'localhost')
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, baseURL })
  // The runner's compiler names functions through this helper, in the page too.
  await context.addInitScript('globalThis.__name = (each) => each')
  const page = await context.newPage()
  // The way to the symptom list is preparation and goes at full speed; the processor is slowed
  // just before the first tap that counts.
  await openAs(page, 'screener', '/PrimaryScreening')
  await refer(page, 'Amina Phiri')
  await openCase(page, 'Amina Phiri')
  await fillProfile(page)
  await button(page, 'Next').click()
  await page.getByText('Symptom Checklist').waitFor()
  await page.waitForTimeout(1500)
  await slowed(page)

  const taps: number[] = []
  for (const sign of SIGNS) {
    const card = `[aria-label="${sign}"]`
    // The same card is pressed and then watched for its pressed state, for example
    // `[aria-label="Cough"]` and `[aria-label="Cough"][aria-pressed="true"]`. Each sign is tapped
    // once, as a second tap could not show the change from unmarked to marked.
    taps.push(await pressUntilDrawn(page, card, `${card}[aria-pressed="true"]`))
  }
  console.log(`tap on a symptom to its mark      ${ms(median(taps))} (at most 50)`)

  await button(page, 'Next').click()
  await page
    .getByRole('group', { name: /dead body/ })
    .getByRole('button', { name: 'Yes' })
    .click()
  const analyses: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    // Gives the work put off by the previous step time to end before the next press is timed.
    await page.waitForTimeout(1500)
    analyses.push(await pressUntilDrawn(page, '.moves .main', '.verdict'))
    await page.waitForTimeout(500)
    // Each round presses the same button, so it ends by going back to the step that holds it.
    await page.getByRole('button', { name: 'Step 3: Exposures' }).click()
  }
  const [first] = analyses
  // The first analysis is shown apart because later ones may profit from code already loaded and
  // compiled. `median` sorts in place, so it gets a copy and the list keeps the order of the
  // rounds.
  console.log(
    `"Analyse" to the drawn result     ${ms(median([...analyses]))}, the first time ${ms(first!)} (at most 150)`,
  )
} finally {
  await browser.close()
  await server.close()
}
