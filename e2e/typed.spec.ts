import type { Page } from '@playwright/test'
import { raiseAlert } from './alertSupport'
import { openCase, refer } from './caseSteps'
import { expect, openAs, signIn, test } from './support'

/* What is half typed waits for its officer, however the page or the session ends. */

const surname = (page: Page) => page.getByLabel('Surname').first()

test('signing out asks before the session ends; the next officer finds an empty form', async ({ page }) => {
  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.type())
    void dialog.accept()
  })
  async function signOut(): Promise<void> {
    await page.evaluate(() =>
      (document.querySelector('ion-menu') as HTMLElement & { open: () => unknown }).open(),
    )
    await page.getByRole('button', { name: /^Sign out —/ }).tap()
  }
  const question = page.getByRole('alertdialog')

  await openAs(page, 'poe_secondary', '/contact-tracing')
  await surname(page).fill('Ferrow')
  await signOut()
  await expect(question).toContainText('typed and not saved')
  await question.getByRole('button', { name: 'Sign Out' }).tap()
  await signIn(page, 'poe_admin')
  await page.goto('/contact-tracing')
  await expect(surname(page)).toHaveValue('')
  await signOut()
  await expect(question).not.toContainText('typed and not saved')
  await question.getByRole('button', { name: 'Sign Out' }).tap()
  await signIn(page, 'poe_secondary')
  await page.goto('/contact-tracing')
  await expect(surname(page)).toHaveValue('Ferrow')
  expect(questions).toEqual([])
})

test('a forgotten PIN costs no traveller', async ({ page }) => {
  async function enterPin(): Promise<void> {
    for (const digit of '407385') await page.getByRole('button', { name: `Digit ${digit}` }).tap()
  }
  await openAs(page, 'poe_primary', '/settings')
  await page.getByRole('switch', { name: /App lock/ }).tap()
  await enterPin()
  await expect(page.getByText('Re-enter to confirm')).toBeVisible()
  await enterPin()
  await expect(page.getByRole('button', { name: /Change PIN/ })).toBeVisible()
  await page.goto('/PrimaryScreening')
  await enterPin()
  await page.getByRole('radio', { name: 'Symptoms present' }).tap()
  await page.getByLabel('Traveler full name').fill('Nora Okello')
  await page.reload()
  await page.getByRole('button', { name: 'Forgot PIN?' }).tap()
  await signIn(page, 'poe_primary')
  await page.goto('/PrimaryScreening')
  await page.getByRole('button', { name: 'Cancel' }).tap()
  await expect(page.getByLabel('Traveler full name')).toHaveValue('Nora Okello')
  await page.getByRole('button', { name: 'No, start afresh' }).tap()
  await expect(page.getByRole('radio', { name: 'Symptoms present' })).not.toBeChecked()
})

test('a traveller begun a while before the officer looks again is asked about', async ({ page }) => {
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  const ask = page.getByText('Still the same traveller?')
  const lookAwayFor = (seconds: number) =>
    page.evaluate((ms) => {
      const { now } = Date
      for (const hidden of [true, false]) {
        Object.defineProperty(document, 'hidden', { configurable: true, value: hidden })
        document.dispatchEvent(new Event('visibilitychange'))
        Date.now = () => now() + ms
      }
    }, seconds * 1000)
  await page.getByLabel('Temperature value').fill('36.6')
  await lookAwayFor(20)
  await page.getByRole('radio', { name: 'No symptoms' }).tap()
  await expect(ask).toHaveCount(0)
  // Only taking a photo keeps the traveller there.
  await page.getByRole('button', { name: 'Scan Passport / ID' }).tap()
  await lookAwayFor(120)
  await expect(ask).toBeVisible()
})

test('the last letters in a case survive a reload, a comment on an alert survives Back', async ({ page }) => {
  await openAs(page, 'poe_data_officer', '/PrimaryScreening')
  await refer(page, 'Nora Okello')
  await openCase(page, 'Nora Okello')
  const age = page.getByLabel('Age in years')
  await age.fill('34')
  await page.reload()
  await expect(age).toHaveValue('34')

  const { id } = await raiseAlert(page)
  const comment = page.getByLabel('Comment')
  const openComments = () => page.getByRole('tab', { name: 'Comments' }).tap()
  await page.evaluate(() => sessionStorage.clear())
  await openAs(page, 'district_supervisor', `/alerts/${id}/war-room`)
  await openComments()
  await comment.fill('Seat neighbours are')
  await page.getByRole('button', { name: 'Back' }).first().tap()
  await expect(page).toHaveURL(/my-cases/)
  await page.goto(`/alerts/${id}/war-room`)
  await openComments()
  await expect(comment).toHaveValue('Seat neighbours are')
  await page.getByRole('button', { name: 'Post' }).tap()
  await expect(comment).toHaveValue('')
  await page.reload()
  await openComments()
  await expect(page.getByText('Seat neighbours are')).toBeVisible()
  await expect(comment).toHaveValue('')
})
