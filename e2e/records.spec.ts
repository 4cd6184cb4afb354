import type { Page } from '@playwright/test'
import { expect, openAs, screenedElsewhere, test } from './support'

const REGISTER = '/primary-screening/records'

const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name })
const search = (page: Page, text: string) => page.getByLabel('Search records').fill(text)
const notice = (page: Page, text: string) => page.locator('ion-toast').filter({ hasText: text })

test('a traveller screened on another device is found, looked at and voided', async ({ page }) => {
  const name = `Ida Norrell ${Date.now()}`
  await openAs(page, 'poe_primary')
  const uuid = await screenedElsewhere(page, { traveler_full_name: name })
  await page.goto(`${REGISTER}?open=${uuid}`)
  const sheet = page.locator('ion-modal').filter({ hasText: name })
  await expect(sheet.getByText('REFERRED')).toBeVisible()
  await sheet.getByRole('button', { name: 'Close' }).click()

  await search(page, name.toUpperCase())
  await expect(page.getByText('1 result', { exact: true })).toBeVisible()
  await card(page, name).getByRole('button', { name }).click()
  await sheet.getByRole('tab', { name: 'Clinical' }).click()
  await expect(sheet.getByText('38.7°C')).toBeVisible()
  await sheet.getByRole('button', { name: 'Void This Record' }).click()
  await sheet.getByLabel('Void reason').fill('Too short')
  await expect(sheet.getByRole('button', { name: 'Confirm Void' })).toBeDisabled()
  await sheet.getByLabel('Void reason').fill('Entered twice by mistake')
  await sheet.getByRole('button', { name: 'Confirm Void' }).click()
  await expect(notice(page, 'Record voided successfully.')).toBeVisible()
  await sheet.getByRole('button', { name: 'Close' }).click()

  await page.getByRole('button', { name: /^Voided/ }).click()
  await expect(card(page, name)).toContainText('VOIDED')
  await page.getByRole('button', { name: /^Completed/ }).click()
  await expect(page.getByText('No Matching Records')).toBeVisible()
})

test('what the server refuses waits in the register until it is taken', async ({ page, context }) => {
  const name = `Bela Corrin ${Date.now()}`
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await page.route('**/api/primary-screenings', (route) =>
    route.fulfill({ status: 422, json: { success: false, message: 'Closed for maintenance' } }),
  )
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
  await page.getByRole('button', { name: 'Capture record' }).click()
  await expect(page.getByText('Closed for maintenance')).toBeVisible()

  await page.goto(REGISTER)
  await expect(page.getByText('1 record pending upload')).toBeVisible()
  await page.getByRole('button', { name: 'Sync All Now' }).click()
  await expect(notice(page, 'Sync complete — 0 synced, 1 failed')).toBeVisible()
  await expect(card(page, name).getByRole('button', { name: 'Failed' })).toBeVisible()

  await page.unroute('**/api/primary-screenings')
  await card(page, name).getByRole('button', { name: 'Failed' }).click()
  await expect(notice(page, 'Record synced successfully.')).toBeVisible()
  await expect(page.getByRole('button', { name: 'All Synced' })).toBeVisible()

  await context.setOffline(true)
  await search(page, name)
  await expect(page.getByText(/^Offline · \d+ cached records?$/)).toBeVisible()
  await expect(card(page, name)).toContainText('Synced')
})
