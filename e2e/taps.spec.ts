import type { Locator, Page } from '@playwright/test'
import { button, fillProfile, openCase, refer } from './caseSteps'
import { expect, openAs, screenedElsewhere, signedIn, test } from './support'

/* A hurried finger taps twice, and never means what came to lie beneath it in between. */

async function tapAll(page: Page, control: Locator, pausesMs: readonly number[]): Promise<void> {
  await control.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await control.boundingBox())!
  const tap = () => page.touchscreen.tap(x + width / 2, y + height / 2)
  await tap()
  for (const pauseMs of pausesMs) {
    await page.waitForTimeout(pauseMs)
    await tap()
  }
}
const doubleTap = (page: Page, control: Locator, pauseMs = 80) => tapAll(page, control, [pauseMs])

test('"Symptomatic", tapped twice, finds no symptom that nobody saw', async ({ page }) => {
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  const symptomatic = page.getByRole('radio', { name: 'Symptoms present' })
  for (const pauseMs of [40, 80, 150, 250, 400]) {
    await page.getByRole('radio', { name: 'No symptoms' }).click()
    await doubleTap(page, symptomatic, pauseMs)
    await expect(symptomatic).toBeChecked()
    await page.waitForTimeout(500)
    await expect(page.getByRole('checkbox', { checked: true })).toHaveCount(0)
  }
  // What stays where it is takes every tap.
  const cough = page.getByRole('checkbox', { name: 'Cough' })
  await tapAll(page, cough, [80, 80])
  await expect(cough).toBeChecked()
})

test('"Clear" over a fever is corrected where it was given', async ({ page }) => {
  await page.setViewportSize({ width: 360, height: 640 })
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  const temperature = page.getByLabel('Temperature value')
  await temperature.fill('38.6')
  const symptomatic = page.getByRole('radio', { name: 'Symptoms present' })
  const { x, y } = (await symptomatic.boundingBox())!
  await page.getByRole('radio', { name: 'No symptoms' }).tap()
  await page.waitForTimeout(400)
  await page.touchscreen.tap(x + 20, y + 20)
  await expect(symptomatic).toBeChecked()
  await expect(temperature).toHaveValue('38.6')
  // What is said of a slip moves nothing from under the finger that leaves it.
  await temperature.fill('366')
  await page.getByRole('radio', { name: 'No symptoms' }).tap()
  await expect(page.getByRole('radio', { name: 'No symptoms' })).toBeChecked()
  await expect(page.getByText('366°C exceeds survivable limit')).toBeVisible()
})

test('a case ends as its officer meant, and impatient taps do nothing to those who wait', async ({
  page,
}) => {
  test.slow()
  const name = `Petra Holm ${Date.now()}`
  const waiting = `Waiting ${Date.now()}`
  await openAs(page, 'screener', '/PrimaryScreening')
  // As many as fill the screen that follows.
  for (let each = 0; each < 5; each += 1) await screenedElsewhere(page, { traveler_full_name: waiting })
  await refer(page, name)
  await openCase(page, name)
  await fillProfile(page)
  await doubleTap(page, button(page, 'Next'))
  await button(page, 'Cough').click()
  await doubleTap(page, button(page, 'Next'))
  await page
    .getByRole('group', { name: /dead body/ })
    .getByRole('button', { name: 'Yes' })
    .click()
  await button(page, 'Analyse →').click()
  await button(page, 'Review complete — Disposition →').click()
  await button(page, 'Isolation / infection prevention precautions applied').click()
  await page.getByLabel('Officer notes').fill('Held at the gate.')
  const disposition = button(page, 'Refer to DRRT')
  await disposition.click()

  await page.getByRole('button', { name: 'Step 2: Symptoms' }).click()
  await button(page, 'Bleeding').click()
  await button(page, 'Next').click()
  await button(page, 'Analyse →').click()
  await button(page, 'Review complete — Disposition →').click()
  const notice = page.getByText('The analysis has changed since you chose.')
  await expect(notice).toBeVisible()
  await doubleTap(page, disposition)
  await expect(notice).toBeHidden()
  await expect(disposition).toHaveAttribute('aria-pressed', 'true')

  await tapAll(page, button(page, 'Save & Disposition'), Array(7).fill(120))
  await expect(page).toHaveURL(/NotificationsCenter/)
  await expect(page.locator('ion-modal.show-modal')).toHaveCount(0)
  await page.getByLabel('Search referrals').fill(waiting)
  const rows = page.getByRole('article').filter({ hasText: waiting }).filter({ hasText: 'OPEN' })
  await expect(rows).toHaveCount(5)

  await page.waitForTimeout(600) // the queue is deaf when somebody has arrived, but not when its officer picks a tab
  await page.getByRole('tab', { name: 'Closed' }).click()
  await page.getByRole('tab', { name: /^Open/ }).click()
  await rows.first().getByRole('button', { name: waiting }).click({ force: true })
  await expect(page.getByText('Awaiting secondary screening')).toBeVisible()
})

test('what is tapped next stays where it was seen', async ({ page }) => {
  test.slow()
  const name = `Lene Aust ${Date.now()}`
  const topOf = async (control: Locator) => (await control.boundingBox())!.y
  /** Taps a control, and looks whether the next one has moved when the page has come to rest. */
  async function tapBefore(next: Locator, control: Locator): Promise<void> {
    await control.scrollIntoViewIfNeeded()
    const before = await topOf(next)
    await control.click()
    await page.waitForTimeout(300)
    expect(Math.abs((await topOf(next)) - before), `${next} after ${control}`).toBeLessThan(4)
  }
  const radio = (label: string) => page.getByRole('radio', { name: label, exact: true })

  await openAs(page, 'screener', '/PrimaryScreening')
  await refer(page, name)
  await tapBefore(radio('♂ Male'), radio('→ Entry'))
  await tapBefore(radio('No symptoms'), radio('♂ Male'))
  await tapBefore(radio('→ Entry'), radio('No symptoms'))
  await tapBefore(radio('→ Entry'), page.getByRole('button', { name: 'Capture record' }))

  await openCase(page, name)
  await fillProfile(page)
  await tapBefore(page.getByLabel('Arrival Date/Time'), radio('Air'))
  await page.getByLabel('Flight Number').fill('KQ101')
  await tapBefore(button(page, 'Add Country'), button(page, 'Add Country'))
  await tapBefore(button(page, 'Country of residence'), button(page, 'Change district'))
  await button(page, 'Next').click()
  await button(page, 'Next').click()
  const question = page.getByRole('group', { name: /dead body/ })
  const explanation = page.locator('summary').filter({ hasText: /dead body/ })
  await tapBefore(question, explanation)
  const isCut = (element: Element) => element.scrollHeight > element.clientHeight
  expect(await explanation.locator('span').last().evaluate(isCut)).toBe(false)
  await tapBefore(page.getByRole('group', { name: /^Answer for/ }).last(), question.getByText('Yes'))

  // Opened where its title is out of sight it has to move: the answers that come under the finger are deaf.
  const following = page.locator('summary').nth(3)
  const description = page.locator('summary').nth(2).locator('span').last()
  await description.evaluate((text) => text.scrollIntoView())
  const { x, y } = (await following.boundingBox())!
  await description.tap()
  await page.waitForTimeout(120)
  await page.touchscreen.tap(x + 40, y + 8)
  await page.waitForTimeout(300)
  await expect(page.getByRole('button', { name: 'Yes', exact: true, pressed: true })).toHaveCount(1)
})

test('"Delete" does not answer its own question', async ({ page }) => {
  await openAs(page, 'poe_admin')
  const contact = `Ilse Varn ${Date.now()}`
  const { id, poe_code, country_code } = await signedIn(page)
  const data = {
    user_id: id,
    poe_code,
    country_code,
    level: 'POE',
    full_name: contact,
    phone: '+990991000000',
  }
  expect((await page.request.post('/api/poe-contacts', { data })).ok()).toBe(true)
  await page.goto('/admin/poe-contacts')
  const card = page.getByRole('article').filter({ hasText: contact })
  const remove = card.getByRole('button', { name: 'Delete' })
  const question = page.getByRole('alertdialog')

  // The question stands in the middle of the screen: its height decides what comes to lie over what.
  const asked = (await remove.boundingBox())!
  await remove.click()
  const answer = (await question.getByRole('button', { name: 'Delete' }).boundingBox())!
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  const { width, height } = page.viewportSize()!
  await page.setViewportSize({ width, height: Math.round(height + 2 * (asked.y - answer.y)) })

  await doubleTap(page, remove, 150)
  await page.waitForTimeout(500)
  await expect(question).toBeVisible()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(card).toBeVisible()
})
