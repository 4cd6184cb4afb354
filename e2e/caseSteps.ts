import { expect, type Page } from '@playwright/test'

/* What an officer does in the case form, for journeys and measures. */

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Captures a feverish traveller, whose referral then waits in the queue. */
export async function refer(page: Page, name: string): Promise<void> {
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByLabel('Temperature value').fill('38.9')
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
  await page.getByRole('button', { name: 'Capture record' }).click()
  await expect(page.getByText('Saved · Referral Created')).toBeVisible()
}

export async function openCase(page: Page, name: string): Promise<void> {
  await page.goto('/NotificationsCenter')
  const referral = page.getByRole('listitem').filter({ hasText: name })
  await referral.getByRole('button', { name: /Screen|Continue/ }).click()
}

export async function chooseCountry(page: Page, field: string, country: string): Promise<void> {
  await button(page, field).click()
  await page.getByRole('listbox').getByRole('textbox').fill(country)
  await page.getByRole('option', { name: country, exact: true }).click()
}

/** All that the way on asks for, of a traveller who comes by road. */
export async function fillProfile(page: Page): Promise<void> {
  await page.getByLabel('Age in years').fill('34')
  await chooseCountry(page, 'Nationality', 'Dornesa')
  await chooseCountry(page, 'Journey origin country', 'Dornesa')
  await page.getByRole('radio', { name: 'Land', exact: true }).click()
  await page.getByLabel('Arrival Date/Time').fill('2026-03-10T11:05')
}
