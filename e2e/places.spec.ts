import { chooseCountry as choose } from './caseSteps'
import { expect, openAs, test } from './support'

test('a new point of entry is in every form at once, and goes again', async ({ page }) => {
  const name = `Ferry Steps ${Date.now()}`
  await openAs(page, 'national_admin', '/POEs')
  await page.getByRole('button', { name: 'Add reference data' }).click()
  await page.getByRole('button', { name: /Add POE/ }).click()
  const editor = page.locator('ion-modal.show-modal')
  await editor.getByRole('button', { name: 'Create' }).click()
  await expect(editor.getByText('Required')).toHaveCount(3)
  await editor.getByLabel('Name').fill(name)
  await choose(page, 'PHEOC / Region', 'Halmara')
  await choose(page, 'District', 'Ambrel')
  await editor.getByRole('button', { name: 'Create' }).dblclick()
  await expect(page.getByText('Added POE.')).toBeVisible()
  await expect(page.getByText('37 of 37 POEs')).toBeVisible()

  await page.getByLabel('Search points of entry').fill(name)
  await page.getByRole('button', { name, exact: false }).click()
  await page.getByRole('button', { name: 'Edit POE' }).click()
  await page.getByRole('switch', { name: 'Active', exact: true }).click()
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Switch off' }).click()
  await expect(page.getByText('No POEs Found')).toBeVisible()
  await page.getByRole('button', { name: 'Switch on again' }).click()

  await page.getByRole('button', { name, exact: false }).click()
  await page.getByRole('button', { name: 'Delete POE' }).click()
  const question = page.getByRole('alertdialog')
  await page.route('**/api/geo/poes/*', (route) =>
    route.fulfill({ status: 409, json: { message: 'Accounts still belong to it.' } }),
  )
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect(page.getByText('Delete failed — Accounts still belong to it.')).toBeVisible()
  await page.unroute('**/api/geo/poes/*')
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect(page.getByText('No POEs Found')).toBeVisible()
})
