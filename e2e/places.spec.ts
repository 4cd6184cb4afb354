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

test('a form that comes late takes the place of no other', async ({ page }) => {
  const late: (() => void)[] = []
  await page.route('**/api/geo/poes?*', async (route) => {
    await new Promise<void>((answer) => late.push(answer))
    await route.continue()
  })
  async function answer(request: number): Promise<void> {
    await expect.poll(() => late.length).toBeGreaterThan(request)
    const answered = page.waitForResponse('**/api/geo/poes?*')
    late[request]!()
    await answered
  }
  await openAs(page, 'national_admin', '/POEs')
  const sheet = page.locator('ion-modal.show-modal')
  for (const request of [1, 2]) {
    await page.getByRole('button', { name: 'Add reference data' }).click()
    await page.getByRole('button', { name: /Add POE/ }).click()
    await expect.poll(() => late.length).toBeGreaterThan(request)
  }
  await answer(1)
  await page.getByLabel('Name *').fill('Ferry Steps')
  await answer(2)
  await sheet.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()

  await page.getByRole('button', { name: /^Ambrel Bridge/ }).click()
  await page.getByRole('button', { name: 'Edit POE' }).click()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: /^Sallow Ford/ }).click()
  await answer(3)
  await expect(page.getByRole('button', { name: 'Edit POE' })).toBeEnabled()
  await page.getByRole('button', { name: 'Edit POE' }).click()
  await answer(4)
  await expect(page.getByLabel('Name *')).toHaveValue('Sallow Ford')
})
