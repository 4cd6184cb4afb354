import { expect, openAs, test } from './support'

test('a national administrator looks up a disease and what an exposure points to', async ({ page }) => {
  await openAs(page, 'national_admin', '/DiseaseInteligence')
  const search = page.getByLabel('Search diseases')
  const cards = page.getByRole('button', { name: /^Open / })

  await page.getByRole('button', { name: 'VHF 4' }).click()
  await expect(cards).toHaveCount(4)
  await search.fill('hiccups')
  await expect(cards).toHaveCount(1)

  await cards.click()
  const sheet = page.locator('ion-modal:visible')
  await expect(page.getByRole('dialog', { name: 'Ebola Virus Disease (EVD)' })).toBeVisible()
  await expect(sheet.getByText('MANDATORY POE ACTION')).toBeVisible()
  await sheet.getByRole('tab', { name: 'Actions tab' }).click()
  await expect(sheet.getByText('IMMEDIATE ISOLATION', { exact: true })).toBeVisible()
  await sheet.getByRole('button', { name: 'Close modal' }).click()
  await expect(sheet).toBeHidden()

  await page.getByRole('tab', { name: 'Exposures tab' }).click()
  await page.getByRole('button', { name: /^Resident of or travel/ }).click()
  await sheet.getByRole('button', { name: 'Cholera' }).click()
  await expect(page.getByRole('dialog', { name: 'Cholera' })).toBeVisible()
  await expect(sheet.getByRole('tab', { name: 'Overview tab' })).toHaveAttribute('aria-selected', 'true')
  await sheet.getByRole('button', { name: 'Close modal' }).click()

  await page.getByRole('tab', { name: 'Diseases tab' }).click()
  await expect(search).toHaveValue('hiccups')
  await expect(cards).toHaveCount(1)
})
