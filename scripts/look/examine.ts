/*
 * Opens one address in a given page, takes a picture at each window size and one of the whole
 * length, and gathers what pictures can't show. Listeners collect errors from before the page
 * opens, while functions evaluated inside the page look for overflow, small targets and
 * accessibility faults. Each picture waits until the page has come to rest. The result maps a
 * subject to its texts, and an empty list means nothing was found.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { ConsoleMessage, Page } from '@playwright/test'
import { smallTargets, tooWide } from './findings'

/**
 * The order matters: the page opens at the first size, and the whole picture and the later checks
 * use the last. Widths name the pictures, so two equal ones would overwrite each other.
 */
const SIZES = [
  { width: 360, height: 640 },
  { width: 1200, height: 800 },
  { width: 390, height: 844 },
]
const SMALLEST_TARGET = 44
const LONGEST_PICTURE = 6000
const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Until nothing has changed for a moment. */
const settled = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        // The upper limit, for a page that never rests. Otherwise half a second without a change
        // is enough: changes at 0.3 and 0.6 s end the wait at about 1.1 s.
        const latest = setTimeout(resolve, 5000)
        let quiet = setTimeout(resolve, 500)
        new MutationObserver(() => {
          clearTimeout(quiet)
          quiet = setTimeout(() => {
            clearTimeout(latest)
            resolve()
          }, 500)
        }).observe(document.body, { childList: true, subtree: true, characterData: true })
      }),
  )

/** Makes the window as high as the page is long; false when all of it was in view already. */
async function unroll(page: Page): Promise<boolean> {
  const hidden = await page.evaluate(async () => {
    // An ion-content scrolls inside itself, so the document's height would not tell its length.
    // The outlet can hold several pages, of which the visible one counts.
    const contents = [...document.querySelectorAll<HTMLIonContentElement>('ion-router-outlet ion-content')]
    const shown = contents.find((content) => content.checkVisibility())
    const scroller = await shown?.getScrollElement?.()
    return scroller ? scroller.scrollHeight - scroller.clientHeight : 0
  })
  const { width, height } = page.viewportSize()!
  if (hidden <= 0) return false
  // With 844 px in view and 1200 hidden the window becomes 2044 px high; a very long page is cut
  // off at the limit.
  await page.setViewportSize({ width, height: Math.min(height + hidden, LONGEST_PICTURE) })
  await settled(page)
  return true
}

async function axeFindings(page: Page): Promise<string[]> {
  // Past the page's own rules about scripts.
  await page.evaluate(AXE)
  const { violations } = await page.evaluate(() => {
    const { axe } = window as unknown as { axe: typeof import('axe-core') }
    // The page shell forbids zooming, on every screen; the text follows the phone's own size.
    return axe.run({ rules: { 'meta-viewport': { enabled: false } } })
  })
  // One line for each broken rule, with the number of places but only the first of them named.
  return violations.map(({ id, help, nodes }) => {
    const [first] = nodes
    return `${id} (${nodes.length}): ${help}, at ${first?.target.join(' ')}`
  })
}

/** Takes the pictures of a screen and tells what they don't show, by subject. */
export async function examine(page: Page, address: string, picture: string): Promise<Map<string, string[]>> {
  const errors: string[] = []
  const listeners = {
    pageerror: (error: Error) => errors.push(error.message),
    console: (message: ConsoleMessage) => {
      const text = message.text()
      // Vue's warnings don't come as errors, so they are known by their prefix.
      if (message.type() !== 'error' && !text.startsWith('[Vue warn]')) return
      errors.push(
        text.startsWith('Failed to load') ? `${text} ${new URL(message.location().url).pathname}` : text,
      )
    },
  }
  page.on('pageerror', listeners.pageerror).on('console', listeners.console)

  const wide: string[] = []
  await page.setViewportSize(SIZES[0]!)
  await page.goto(address)
  for (const size of SIZES) {
    await page.setViewportSize(size)
    await settled(page)
    await page.screenshot({ path: `${picture}-${size.width}.png` })
    wide.push(...(await page.evaluate(tooWide)).map((text) => `${size.width} px: ${text}`))
  }
  // The window stays unrolled for the checks below. The search for small targets needs that, as it
  // can only probe points within the window.
  if (await unroll(page)) await page.screenshot({ path: `${picture}-whole.png` })
  const { pathname } = new URL(page.url())
  if (pathname !== address.split('?')[0]) errors.push(`It led to ${pathname}`)
  const found = new Map([
    ['errors', [...new Set(errors)]],
    ['wider than the screen', wide],
    [`targets under ${SMALLEST_TARGET} px`, await page.evaluate(smallTargets, SMALLEST_TARGET)],
    ['accessibility', await axeFindings(page)],
  ])
  // The same page may be examined again for another address, so this call's listeners must go.
  page.off('pageerror', listeners.pageerror).off('console', listeners.console)
  return found
}
