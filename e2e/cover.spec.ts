import { expect, openAs, signIn, signInCard, test } from './support'

const REGISTER = '/primary-screening/records'
const sheets = 'ion-modal.show-modal'

test('an address opens no traveller while nobody is signed in', async ({ page }) => {
  const name = `Oda Merrin ${Date.now()}`
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
  await page.getByRole('button', { name: 'Capture record' }).click()
  await expect(page.getByText('Saved · Referral Created')).toBeVisible()
  await page.goto(REGISTER)
  await page.getByRole('article').filter({ hasText: name }).getByRole('button', { name }).click()
  const sheet = page.locator(sheets).filter({ hasText: name })
  await sheet.getByRole('tab', { name: 'Audit' }).click()
  const uuid = await sheet.getByText(/^[0-9a-f]{8}-[0-9a-f-]{27}$/).textContent()

  await page.evaluate(() => sessionStorage.clear())
  await page.goto(`${REGISTER}?open=${uuid}`)
  await expect(signInCard(page)).toBeVisible()
  await page.waitForTimeout(1000)
  await expect(page.locator(sheets)).toHaveCount(0)

  // The address opens it straight away, before there are rows, and the list goes on working.
  await signIn(page, 'poe_primary')
  await page.goto(`${REGISTER}?open=${uuid}`)
  await expect(sheet).toBeVisible()
  await page.waitForTimeout(500)
  await sheet.getByRole('button', { name: 'Close' }).click()
  await page.getByLabel('Search records').fill('nobody of this name')
  await expect(page.getByText('No Matching Records')).toBeVisible()
  await page.getByLabel('Search records').fill(name)
  await expect(page.getByRole('article').filter({ hasText: name })).toBeVisible()
})
