import type { Page } from '@playwright/test'
import { button, fillProfile, openCase } from './caseSteps'
import { expect, openAs, screenedElsewhere, test } from './support'

/** From the symptoms to the analysis; `sign` is there, and the traveller touched a dead body or not. */
async function toAnalysis(page: Page, sign: string, touched: 'Yes' | 'No'): Promise<void> {
  await button(page, 'Next').click()
  await button(page, sign).click()
  await button(page, 'Next').click()
  await page
    .getByRole('group', { name: /dead body/ })
    .getByRole('button', { name: touched, exact: true })
    .click()
  await button(page, 'Analyse →').click()
  await expect(button(page, 'Review complete — Disposition →')).toBeEnabled()
}

test('nobody finishes a case without the findings of a colleague', async ({ page, browser, baseURL }) => {
  test.slow()
  const name = `Amina Phiri ${Date.now()}`
  const colleague = await (await browser.newContext({ baseURL })).newPage()
  await openAs(page, 'poe_secondary', '/NotificationsCenter')
  await openAs(colleague, 'poe_admin', '/NotificationsCenter')
  await screenedElsewhere(page, { traveler_full_name: name })
  await openCase(page, name)
  await fillProfile(page)
  await button(page, 'Next').click()
  await button(page, 'Back').click()

  // The profile is there already.
  await openCase(colleague, name)
  await expect(colleague.getByLabel('Age in years')).toHaveValue('34')
  await toAnalysis(colleague, 'Cough', 'No')
  await button(colleague, 'Review complete — Disposition →').click()
  await colleague.getByRole('button', { name: /precautions applied/ }).click()
  await colleague.getByLabel('Officer notes').fill('Looks well.')

  await toAnalysis(page, 'Bleeding', 'Yes')
  await expect(page.getByText('Uploaded')).toBeVisible()

  await button(colleague, 'Surveillance').click()
  await button(colleague, 'Save & Disposition').click()
  await expect(colleague.getByText(/A colleague has entered findings/)).toBeVisible()
  await button(colleague, 'OK').click()
  await button(colleague, 'Analyse the answers first').click({ force: true })
  await button(colleague, 'Analyse →').click()
  await expect(colleague.getByText('VHF PROTOCOL ACTIVATED')).toBeVisible()
})

test('who comes back to a case that the next officer has finished in another tab sees it finished', async ({
  page,
  context,
}) => {
  test.slow()
  const name = `Ola Marrick ${Date.now()}`
  const next = await context.newPage()
  await openAs(page, 'poe_secondary', '/NotificationsCenter')
  await openAs(next, 'poe_admin', '/NotificationsCenter')
  await screenedElsewhere(page, { traveler_full_name: name })
  await openCase(page, name)
  await fillProfile(page)
  await button(page, 'Next').click()

  await openCase(next, name)
  await expect(next.getByLabel('Age in years')).toHaveValue('34')
  await toAnalysis(next, 'Cough', 'No')
  await button(next, 'Review complete — Disposition →').click()
  await next.getByRole('button', { name: /precautions applied/ }).click()
  await next.getByLabel('Officer notes').fill('Looks well.')
  await button(next, 'Surveillance').click()
  await button(next, 'Save & Disposition').click()
  await expect(next).toHaveURL(/NotificationsCenter/)

  await expect(button(page, 'Bleeding')).toBeVisible()
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await expect(page.getByText('Case Already Dispositioned')).toBeVisible()
})
