import type { Page } from '@playwright/test'
import { button } from './caseSteps'
import { expect, openAs, test } from './support'

/** Types a demonstration pass, as an officer does who has no camera. */
async function enter(page: Page, name: string): Promise<void> {
  const passes = await (await page.request.get('/api/public/self-screen/demo')).text()
  const link = new RegExp(`id="${name}".*?<small>(.*?)</small>`, 's').exec(passes)![1]!
  await page.getByRole('button', { name: /^(Enter manually|Manual)$/ }).click()
  await page.getByLabel(/Paste the pass link/).fill(link)
  await button(page, 'Verify pass').click()
}

test('a pass is checked, its traveller recorded once, and the list knows', async ({ page, context }) => {
  await openAs(page, 'poe_secondary', '/self-screening/scan')
  await enter(page, 'revoked')
  await expect(page.getByText('Revoked', { exact: true }).first()).toBeVisible()
  await expect(page.getByText('Clear for entry', { exact: false })).toHaveCount(0)
  await button(page, 'Scan next pass').click()

  await enter(page, 'issued')
  await expect(page.getByText('Valid pass')).toBeVisible()
  await button(page, 'Record Primary & clear for entry').dblclick()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Record' }).click()
  await expect(page.getByText('Primary screening recorded — traveller cleared.')).toBeVisible()
  await expect(page.getByText('Already used')).toBeVisible()

  await page.getByRole('button', { name: 'Self-screening list' }).click()
  const row = page.getByRole('article').filter({ hasText: 'Jonas Berg' })
  await expect(row).toContainText('Used')

  await context.setOffline(true)
  await page.getByPlaceholder('Search ref, name, POE…').fill('nobody')
  await expect(page.getByText('There may be others.')).toBeVisible()
  await button(page, 'Clear filters').click()
  await expect(row).toBeVisible()
})
