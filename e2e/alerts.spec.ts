import type { Page } from '@playwright/test'
import { ask, disturb, raiseAlert } from './alertSupport'
import { expect, openAs, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

const card = (page: Page, code: string) => page.getByRole('article').filter({ hasText: code })

async function acknowledge(page: Page, button = page.getByRole('button', { name: 'Acknowledge' })) {
  await button.click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Acknowledge' }).click()
}

async function closeAsResolved(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Resolved — recovered' }).click()
  await expect(page.getByText('Clinically managed')).toBeVisible()
  await page.waitForTimeout(600) // the button is deaf to the second of two taps
  await page.getByRole('button', { name: 'Confirm — close alert' }).click()
}

const eventsOf = async (page: Page, id: number): Promise<string[]> =>
  (await ask(page, 'GET', `/alerts/${id}/case-file`)).timeline.map(
    (event: { event_code: string }) => event.event_code,
  )

test('an officer takes an alert from the desk, works on it and closes it', async ({ page }) => {
  const { id, code } = await raiseAlert(page)
  await openAs(page, 'district_supervisor', '/my-cases')
  await acknowledge(page, card(page, code).getByRole('button', { name: 'Acknowledge' }))
  await expect(page.getByText('Alert acknowledged.')).toBeVisible()
  await expect(card(page, code)).toHaveCount(0)

  await page.getByRole('tab', { name: 'Mine' }).click()
  await card(page, code).getByRole('button', { name: 'tap to open war room' }).click()
  await page.getByRole('tab', { name: 'Comments' }).click()
  await page.getByPlaceholder('Add a comment…').fill('The seat neighbours are well')
  await page.getByRole('button', { name: 'Post' }).click()
  await expect(page.getByText('The seat neighbours are well')).toBeVisible()
  await page.getByRole('button', { name: 'Back' }).click()

  await card(page, code).getByRole('button', { name: 'Close', exact: true }).click()
  await closeAsResolved(page)
  await expect(card(page, code)).toContainText('CLOSED')
  await expect.poll(() => eventsOf(page, id)).toEqual(['CLOSED', 'CASE_OUTCOME_RECORDED', 'ACKNOWLEDGED'])

  await page.goto('/alerts')
  await page.getByPlaceholder('Search code').fill(code)
  await expect(card(page, 'Suspected fever')).toContainText("Ack'd by Dela Marrick")
  await card(page, 'Suspected fever').click()
  await expect(page.getByText('Category: RESOLVED')).toBeVisible()
})

test('what is done to an alert without a network reaches it once, after a reload and a lost answer', async ({
  page,
  context,
}) => {
  const { id } = await raiseAlert(page)
  await openAs(page, 'district_supervisor', `/alerts/${id}/war-room`)
  await expect(page.getByRole('button', { name: 'Acknowledge' })).toBeVisible()
  await storedForOffline(page)

  await context.setOffline(true)
  await acknowledge(page)
  await page.getByRole('button', { name: 'Close case' }).click()
  await closeAsResolved(page)
  await expect(page.getByText('3 queued · offline')).toBeVisible()
  await page.reload()
  await expect(page.getByText('3 queued · offline')).toBeVisible()
  await expect(page.getByText('CLOSED', { exact: true })).toBeVisible()
  await expect(page.getByText('Recorded outcome')).toBeVisible()
  expect(await eventsOf(page, id)).toEqual([])

  await disturb(page, { path: `/alerts/${id}/case-outcome`, drop: 'after' })
  await context.setOffline(false)
  await expect.poll(() => eventsOf(page, id), { timeout: 15_000 }).toContain('CLOSED')
  expect(await eventsOf(page, id)).toEqual(['CLOSED', 'CASE_OUTCOME_RECORDED', 'ACKNOWLEDGED'])
  await expect(page.getByText(/queued|Syncing/i)).toHaveCount(0)
})
