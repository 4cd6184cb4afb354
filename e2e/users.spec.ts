import { expect, openAs, signIn, signInCard, test } from './support'

test('an account made offline arrives with its password, and a refused one is corrected in place', async ({
  page,
  context,
}) => {
  const username = `ada.ferrow.${Date.now()}`
  await openAs(page, 'national_admin')
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('navigation', { name: 'Application navigation' }).getByText('Manage Users').click()
  await page.getByRole('button', { name: 'Add user', exact: true }).click()
  const sheet = page.locator('ion-modal.show-modal')
  await sheet.getByLabel('Full Name').fill('Somebody Else')
  await sheet.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await expect(sheet).toHaveCount(0)
  await page.getByRole('button', { name: 'Add user', exact: true }).click()
  await sheet.getByLabel('Full Name').fill('Ada Ferrow')
  await sheet.getByLabel('Username').fill('national_admin')
  await sheet.getByPlaceholder('Min 8 characters').fill('topsecret1')
  await sheet.getByRole('radio', { name: 'National Admin' }).click()
  await page.goBack()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Keep editing' }).click()
  await page.route('**/api/users', (route) =>
    route.request().method() === 'POST'
      ? route.fulfill({ status: 422, json: { success: false, errors: { username: ['Not this one.'] } } })
      : route.continue(),
  )
  await sheet.getByRole('button', { name: 'Save user' }).click()
  await expect(sheet.getByText('Not this one.').first()).toBeVisible()

  await page.unroute('**/api/users')
  await sheet.getByLabel('Username').fill(username)
  await context.setOffline(true)
  await sheet.getByRole('button', { name: 'Save user' }).click()
  await expect(sheet.getByText('Saved offline. Will upload when online.')).toBeVisible()
  await expect(sheet).toHaveCount(0)
  const row = page.getByRole('article').filter({ hasText: username })
  await expect(row).toContainText('Pending')
  const warning = page.getByText('Keep this screen open')
  await expect(warning).toBeVisible()
  await context.setOffline(false)
  await expect(row).toContainText('Uploaded')
  await expect(row).toHaveCount(1)
  await expect(warning).toHaveCount(0)

  await page.evaluate(() => sessionStorage.clear())
  await page.goto('/')
  await expect(signInCard(page)).toBeVisible()
  await signIn(page, username, 'topsecret1')
})

test('whoever goes on while an account is being saved finds the next one open, not closing', async ({
  page,
}) => {
  await openAs(page, 'national_admin', '/Users')
  const sheet = page.locator('ion-modal.show-modal')
  async function edit(username: string): Promise<void> {
    await page.getByRole('article').filter({ hasText: username }).getByRole('button').click()
    await sheet.getByRole('button', { name: /Edit Profile/ }).click()
    await expect(sheet.getByLabel('Username')).toHaveValue(username)
  }
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/users/*', async (route) => {
    await answered
    await route.continue()
  })
  await edit('poe_secondary')
  await sheet.getByLabel('Phone').fill(String(Date.now()))
  await sheet.getByRole('button', { name: 'Save user' }).click()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await expect(sheet).toHaveCount(0)
  await edit('poe_primary')
  answer()
  await expect(sheet.getByRole('button', { name: 'Save user' })).toHaveText('Update User')
  await sheet.getByLabel('Full Name').click()
  await expect(sheet.getByText('User updated and uploaded.')).toHaveCount(0)
})

test('whoever has left a new account while it was being saved hears that it was refused', async ({
  page,
}) => {
  await openAs(page, 'national_admin')
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('navigation', { name: 'Application navigation' }).getByText('Manage Users').click()
  await page.getByRole('button', { name: 'Add user', exact: true }).click()
  const sheet = page.locator('ion-modal.show-modal')
  await sheet.getByLabel('Full Name').fill('Ada Ferrow')
  await sheet.getByLabel('Username').fill('national_admin')
  await sheet.getByPlaceholder('Min 8 characters').fill('topsecret1')
  await sheet.getByRole('radio', { name: 'National Admin' }).click()
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/users', async (route) => {
    await answered
    await route.continue()
  })
  await sheet.getByRole('button', { name: 'Save user' }).click()
  await page.goBack()
  await expect(page).not.toHaveURL(/Users/)
  answer()
  await expect(page.getByText('Ada Ferrow: ')).toBeVisible()
})

test('whoever has closed an account while it was being saved hears that it was refused', async ({ page }) => {
  await openAs(page, 'national_admin', '/Users')
  const sheet = page.locator('ion-modal.show-modal')
  await page.getByRole('article').filter({ hasText: 'poe_secondary' }).getByRole('button').click()
  await sheet.getByRole('button', { name: /Edit Profile/ }).click()
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/users/*', async (route) => {
    await answered
    await route.fulfill({ status: 422, json: { success: false, errors: { phone: ['Too long.'] } } })
  })
  await sheet.getByLabel('Phone').fill(String(Date.now()))
  await sheet.getByRole('button', { name: 'Save user' }).click()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await expect(sheet).toHaveCount(0)
  answer()
  await expect(page.getByText(': Too long.')).toBeVisible()
})
