import { expect, openAs, signInCard, test } from './support'

test('an officer finds a colleague, looks at the own profile and signs out', async ({ page, context }) => {
  await page.addInitScript(() => localStorage.setItem('tour.seen.directory.first-open', '1'))
  await openAs(page, 'poe_admin', '/directory')
  const cards = page.getByRole('article')
  await expect(cards.filter({ hasText: 'Priya Lorne' })).toBeVisible()

  await context.setOffline(true)
  await page.getByLabel('Search directory').pressSequentially('okart')
  await expect(page.getByRole('heading', { name: 'Could not load directory' })).toBeVisible()
  await context.setOffline(false)
  await expect(cards).toHaveCount(1)
  await expect(page.getByRole('link', { name: 'Call Samuel Okart' })).toHaveAttribute('href', /^tel:\+\d+$/)
  await cards.getByRole('button', { name: 'Samuel Okart' }).click()
  await expect(page.locator('ion-modal.show-modal')).toContainText('poe_secondary')

  await page.goto('/profile')
  await expect(page.getByText('@poe_admin')).toBeVisible()
  await page.getByRole('button', { name: 'Sign Out' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign Out' }).click()
  await expect(signInCard(page)).toBeVisible()
})

test('a contact that is being saved can be left, and does not close the next one', async ({ page }) => {
  await openAs(page, 'poe_admin', '/admin/poe-contacts')
  const name = `Grace Moyo ${Date.now()}`
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/poe-contacts?*', async (route) => {
    if (route.request().method() === 'POST') await answered
    await route.continue()
  })
  const addContact = () => page.getByRole('button', { name: 'Add contact', exact: true }).click()
  await addContact()
  const sheet = page.locator('ion-modal.show-modal')
  await sheet.getByLabel('Full name').fill(name)
  await sheet.getByLabel('Phone', { exact: true }).fill('+990991000000')
  await sheet.getByRole('button', { name: 'Save contact' }).click()
  await sheet.getByRole('button', { name: 'Close', exact: true }).click()
  await expect(sheet).toHaveCount(0)
  await addContact()
  await sheet.getByLabel('Full name').fill('Ada Merrow')
  answer()
  await expect(page.getByText('Saved', { exact: true })).toBeVisible()
  await expect(sheet.getByLabel('Full name')).toHaveValue('Ada Merrow')
  await sheet.getByRole('button', { name: 'Cancel' }).click()
  await expect(page.getByRole('article').filter({ hasText: name })).toBeVisible()
})
