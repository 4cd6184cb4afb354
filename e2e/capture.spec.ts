import type { Page } from '@playwright/test'
import { expect, openAs, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

interface ReferralItem {
  traveler_full_name: string
  priority: string
  notification_status: string
}

/** What the server holds under a traveller's name. */
async function referralsOf(page: Page, name: string): Promise<ReferralItem[]> {
  const userId = await page.evaluate(
    () => JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}').id as number,
  )
  // By its number: the test client's search for "localhost" now and then takes 5 s.
  const server = new URL(page.url()).origin.replace('localhost', '127.0.0.1')
  const answer = await page.request.get(
    `${server}/api/referral-queue?user_id=${userId}&status=ALL&per_page=200`,
  )
  const { data } = (await answer.json()) as { data: { items: ReferralItem[] } }
  return data.items.filter((item) => item.traveler_full_name === name)
}

async function fillSymptomatic(page: Page, name: string): Promise<void> {
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
}

const save = (page: Page) => page.getByRole('button', { name: 'Capture record' })
const figure = (page: Page, label: string) => page.getByRole('listitem').filter({ hasText: label })

test('a feverish traveller is referred, and can be voided', async ({ page }) => {
  const name = `Ada Ferrow ${Date.now()}`
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await page.getByLabel('Temperature value').fill('38.6')
  await fillSymptomatic(page, name)
  await save(page).click()

  await expect(page.getByText('Saved · Referral Created')).toBeVisible()
  await expect(figure(page, 'Synced')).toHaveText('1Synced')
  expect(await referralsOf(page, name)).toMatchObject([{ priority: 'CRITICAL', notification_status: 'OPEN' }])

  await page.getByRole('tab', { name: 'Records' }).click()
  await page.getByRole('button', { name }).click()
  await page.getByRole('button', { name: 'Void This Record' }).click()
  await page.getByLabel('Void reason').fill('Entered for the wrong traveller')
  await page.getByRole('button', { name: 'Confirm Void' }).click()
  await expect(figure(page, 'Today')).toHaveText('0Today')
  await expect(page.getByText('VOIDED')).toBeVisible()
  await expect.poll(() => referralsOf(page, name)).toMatchObject([{ notification_status: 'CLOSED' }])
})

test('on a small phone nothing is scrolled for the next traveller, and a void says whose record it is', async ({
  page,
}) => {
  await page.setViewportSize({ width: 360, height: 640 })
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  const healthy = page.getByRole('radio', { name: 'No symptoms' })
  await expect(healthy).toBeInViewport({ ratio: 1 })
  await fillSymptomatic(page, 'Ada Ferrow')
  await save(page).click()

  await page.getByRole('radio', { name: '← Exit' }).click()
  await expect(healthy).toBeInViewport({ ratio: 1 })
  await page.getByRole('button', { name: 'Void Record' }).click()
  await expect(page.locator('ion-modal', { hasText: 'Void Record' })).toContainText('Ada Ferrow')
})

test('a traveller captured offline survives a reload and arrives later', async ({ page, context }) => {
  const name = `Ola Marrick ${Date.now()}`
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await storedForOffline(page)
  await context.setOffline(true)
  await fillSymptomatic(page, name)
  await save(page).click()
  await expect(figure(page, 'Pending')).toHaveText('1Pending')
  expect(await referralsOf(page, name)).toEqual([])

  await page.reload()
  await expect(figure(page, 'Today')).toHaveText('1Today')

  await context.setOffline(false)
  await expect(figure(page, 'Synced')).toHaveText('1Synced')
  expect(await referralsOf(page, name)).toHaveLength(1)
})

test('a double tap and a reload during the upload make one traveller', async ({ page }) => {
  const name = `Teo Halden ${Date.now()}`
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await page.evaluate(() => {
    const send = globalThis.fetch
    const never = () => new Promise<Response>(() => {})
    globalThis.fetch = (address, options) =>
      String(address).endsWith('/primary-screenings')
        ? send(address, options).then(never)
        : send(address, options)
  })
  await fillSymptomatic(page, name)
  await save(page).dblclick()
  await expect.poll(() => referralsOf(page, name)).toHaveLength(1)

  await page.reload()
  await expect(figure(page, 'Today')).toHaveText('1Today')
  await expect(figure(page, 'Synced')).toHaveText('1Synced')
  expect(await referralsOf(page, name)).toHaveLength(1)
})
