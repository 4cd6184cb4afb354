import { expect, test as base, type Page } from '@playwright/test'

export { expect }

/** Sets the clock of whatever page comes. */
function setClock(errorMs: number): void {
  const RightDate = Date
  const now = () => RightDate.now() + errorMs
  globalThis.Date = class extends RightDate {
    constructor(...given: unknown[]) {
      super(...((given.length ? given : [now()]) as [number]))
    }
    static override now = now
  } as unknown as DateConstructor
}

export interface PhoneOptions {
  /** How far the phone's clock is ahead. */
  clockErrorMs: number
}

/** A journey on one of the phones of `playwright.config`. */
export const test = base.extend<object, PhoneOptions>({
  clockErrorMs: [0, { option: true, scope: 'worker' }],
  browser: [
    async ({ browser, clockErrorMs }, use) => {
      const open = browser.newContext.bind(browser)
      browser.newContext = async (options) => {
        const context = await open(options)
        if (clockErrorMs) await context.addInitScript(setClock, clockErrorMs)
        return context
      }
      await use(browser)
    },
    { scope: 'worker' },
  ],
})

const PASSWORD = 'screening'

export const signInCard = (page: Page) => page.getByRole('dialog', { name: 'Sign in to continue' })

/** Types the account's name and password and waits until the card is gone. */
export async function signIn(page: Page, username: string, password = PASSWORD): Promise<void> {
  await page.getByLabel('Username or email').fill(username)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await expect(signInCard(page)).toHaveCount(0)
}

/** The one-time hints count as seen. */
export const withoutHints = (page: Page) =>
  page.addInitScript(() => {
    localStorage.setItem('poe.nonios_hint_dismissed_at', String(Date.now()))
    localStorage.setItem('cap.tour.seen_version', '2026.04.24-wave1')
    localStorage.setItem('tour.seen.primary.scan-intro', '1')
  })

/** Opens the application at an address, signed in, with the one-time hints out of the way. */
export async function openAs(page: Page, username: string, address = '/home'): Promise<void> {
  await withoutHints(page)
  await page.goto('/')
  await signIn(page, username)
  await page.goto(address)
}

/** Waits until the application would start without a network: its page is stored last. */
export const storedForOffline = (page: Page): Promise<void> =>
  expect.poll(() => page.evaluate(async () => (await caches.match('/index.html')) !== undefined)).toBe(true)

/** The account that the page works for. */
export const signedIn = (page: Page) =>
  page.evaluate(() => JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}') as Record<string, unknown>)

/** A traveller whom another device sent in, feverish unless `about` says otherwise. */
export async function screenedElsewhere(page: Page, about: object): Promise<string> {
  const client_uuid = crypto.randomUUID()
  const officer = await signedIn(page)
  const answer = await page.request.post('/api/primary-screenings', {
    data: {
      client_uuid,
      captured_by_user_id: officer.id,
      poe_code: officer.poe_code,
      country_code: officer.country_code,
      traveler_direction: 'ENTRY',
      gender: 'FEMALE',
      temperature_value: 38.7,
      temperature_unit: 'C',
      symptoms_present: 1,
      captured_at: new Date().toISOString(),
      record_version: 1,
      ...about,
    },
  })
  expect(answer.ok()).toBe(true)
  return client_uuid
}
