import type { Page } from '@playwright/test'
import { expect, openAs, signInCard, test } from './support'

async function enterPin(page: Page, pin: string): Promise<void> {
  for (const digit of pin) await page.getByRole('button', { name: `Digit ${digit}` }).click()
}

test('an officer locks the application from the settings, and signs out without losing the PIN', async ({
  page,
}) => {
  await openAs(page, 'poe_primary', '/settings')
  await page.getByRole('switch', { name: /App lock/ }).click()
  await enterPin(page, '407385')
  await expect(page.getByText('Re-enter to confirm')).toBeVisible()
  await enterPin(page, '407385')
  await expect(page.getByRole('button', { name: /Change PIN/ })).toBeVisible()

  await page.getByRole('button', { name: /^Sign Out/ }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign Out' }).click()
  await expect(signInCard(page)).toBeVisible()
  expect(await page.evaluate(() => localStorage.getItem('app.lock.pin_hash'))).toBeTruthy()
})

test('how alerts are told is kept on the device and reaches the server', async ({ page }) => {
  await openAs(page, 'poe_secondary', '/settings')
  await page.getByRole('switch', { name: 'SMS Alerts' }).click()
  await page.getByLabel('Phone number for SMS').fill('+265 991 000 000')
  const sent = page.waitForRequest(/notification-prefs/)
  await page.getByRole('button', { name: 'Save notification preferences' }).click()
  expect((await sent).postDataJSON()).toMatchObject({ sms: true, sms_number: '+265 991 000 000' })
  expect((await (await sent).response())?.ok()).toBe(true)
  await page.reload()
  await expect(page.getByLabel('Phone number for SMS')).toHaveValue('+265 991 000 000')
})

test('the self-test of the device ends with a report for whoever helps', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await openAs(page, 'screener', '/settings/diagnostics')
  await expect(page.getByText(/Finished in \d+ ms · web · web/)).toBeVisible({ timeout: 20_000 })
  await page.getByRole('button', { name: 'Copy report' }).click()
  await expect(page.getByText('Report copied to clipboard.')).toBeVisible()
  const report = JSON.parse(await page.evaluate(() => navigator.clipboard.readText()))
  expect(report.suites).toHaveLength(12)
  expect(report.counts.fail).toBe(1)
})
