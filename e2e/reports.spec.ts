import { readFile } from 'node:fs/promises'
import type { Page } from '@playwright/test'
import { expect, openAs, screenedElsewhere, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

const figure = (page: Page, label: string) => page.getByRole('listitem').filter({ hasText: label }).first()

test('figures are narrowed, explained and printed, with the network gone', async ({ page, context }) => {
  await openAs(page, 'screener')
  await screenedElsewhere(page, { traveler_direction: 'TRANSIT' })
  for (let healthy = 0; healthy < 3; healthy += 1)
    await screenedElsewhere(page, {
      traveler_direction: 'TRANSIT',
      temperature_value: 36.5,
      symptoms_present: 0,
    })
  await page.goto('/primary-screening/report')
  await page.getByLabel('Direction').selectOption('TRANSIT')
  await expect(figure(page, 'Travellers screened')).toContainText(/^4\D/)
  await expect(figure(page, 'Symptomatic')).toContainText('25%')
  await storedForOffline(page)

  await context.setOffline(true)
  await page.reload()
  await page.getByLabel('Direction').selectOption('TRANSIT')
  await expect(figure(page, 'Travellers screened')).toContainText(/^4\D/)

  await page.getByRole('button', { name: 'Explain Surveillance funnel' }).click()
  const sheet = page.locator('ion-modal').filter({ hasText: 'Surveillance funnel' })
  await expect(sheet.getByRole('row', { name: 'Symptomatic 1 25%' })).toBeVisible()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await expect(sheet).toBeHidden()

  const [file] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'PDF' }).click(),
  ])
  expect(file.suggestedFilename()).toMatch(/^primary-screening-report-\w+-\d{4}(-\d\d){5}\.pdf$/)
  expect((await readFile(await file.path())).subarray(0, 5).toString()).toBe('%PDF-')

  await page.getByLabel('Symptoms', { exact: true }).selectOption('0')
  await expect(figure(page, 'Travellers screened')).toContainText(/^3\D/)
  await page.getByLabel('Gender', { exact: true }).selectOption('MALE')
  await expect(page.getByText('No screenings match the current filters.')).toBeVisible()
  await expect(page.getByRole('button', { name: 'PDF' })).toBeDisabled()
  await page.getByRole('button', { name: 'Reset' }).click()
  await expect(page.getByLabel('Direction')).toHaveValue('')
})
