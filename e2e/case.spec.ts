import { expect, test, type Page } from '@playwright/test'
import { openAs, storedForOffline } from './support'

const forward = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function refer(page: Page, name: string): Promise<void> {
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByLabel('Temperature value').fill('38.9')
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
  await page.getByRole('button', { name: 'Capture record' }).click()
  await expect(page.getByText('Saved · Referral Created')).toBeVisible()
}

async function chooseCountry(page: Page, field: string, country: string): Promise<void> {
  await page.getByRole('button', { name: field, exact: true }).click()
  await page.getByRole('listbox').getByRole('textbox').fill(country)
  await page.getByRole('option', { name: country, exact: true }).click()
}

interface ServerCase {
  id: number
  traveler_full_name: string
  case_status: string
  alert: object | null
  notification_status: string
}

/** The server's copy of a traveller's case, with its lists. */
async function caseOnServer(page: Page, name: string): Promise<object | null> {
  const userId = await page.evaluate(
    () => JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}').id as number,
  )
  const server = new URL(page.url()).origin.replace('localhost', '127.0.0.1')
  const read = async (path: string) =>
    (await (await page.request.get(`${server}/api${path}user_id=${userId}`)).json()).data
  const { items } = (await read('/screening-records?per_page=200&')) as { items: ServerCase[] }
  const found = items.find((item) => item.traveler_full_name === name)
  return found ? ((await read(`/secondary-screenings/${found.id}?`)) as object) : null
}

test('a referral becomes a finished case without a network, and reaches the server whole', async ({
  page,
  context,
}) => {
  test.slow()
  const name = `Amina Phiri ${Date.now()}`
  await openAs(page, 'screener', '/PrimaryScreening')
  await storedForOffline(page)
  await context.setOffline(true)
  await refer(page, name)
  await page.goto('/NotificationsCenter')
  const referral = page.getByRole('listitem').filter({ hasText: name })
  await referral.getByRole('button', { name: /Screen/ }).click()

  // What is missing says so, and leads there.
  await forward(page, 'Fix 5 fields to continue').click({ force: true })
  await expect(page.getByLabel('Age in years')).toBeFocused()
  await page.getByLabel('Age in years').fill('34')
  await chooseCountry(page, 'Nationality', 'Dornesa')
  await chooseCountry(page, 'Journey origin country', 'Dornesa')
  await page.getByRole('radio', { name: 'Land', exact: true }).click()
  await page.getByLabel('Arrival Date/Time').fill('2026-03-10T11:05')
  await page.getByRole('button', { name: 'Add Country' }).click()
  await chooseCountry(page, 'Country 1', 'Ibrelia')
  await forward(page, 'Next').click()

  await expect(page.getByText('1 present')).toBeVisible()
  await forward(page, 'Bleeding').click()
  await forward(page, 'Cough').dblclick()
  await expect(page.getByText('2 present')).toBeVisible()
  await forward(page, 'Next').click()
  const burial = page.getByRole('group', { name: /dead body/ })
  await burial.getByRole('button', { name: 'Yes' }).click()

  // The phone is switched off before anything of this step was saved.
  await page.waitForTimeout(1500)
  await page.reload()
  await expect(page.getByLabel('Age in years')).toHaveValue('34')
  await page.getByRole('button', { name: 'Step 3: Exposures' }).click()
  await expect(burial.getByRole('button', { name: 'Yes' })).toHaveAttribute('aria-pressed', 'true')

  await forward(page, 'Analyse →').click()
  await expect(page.getByText('VHF PROTOCOL ACTIVATED')).toBeVisible()
  await forward(page, 'Review complete — Disposition →').click()
  await page.getByRole('button', { name: 'Tap to record: Isolation' }).click()
  await forward(page, 'Isolation').click()
  await page.getByLabel('Officer notes').fill('Washed a body at a funeral in Ibrelia.')
  await forward(page, 'Save & Disposition').click()
  await expect(page).toHaveURL(/NotificationsCenter/)
  expect(await caseOnServer(page, name)).toBeNull()

  await context.setOffline(false)
  await expect
    .poll(() => caseOnServer(page, name), { timeout: 20_000 })
    .toMatchObject({
      traveler_age_years: 34,
      traveler_nationality_country_code: 'QT',
      arrival_datetime: '2026-03-10 11:05:00',
      temperature_value: 38.9,
      syndrome_classification: 'VHF',
      risk_level: 'CRITICAL',
      final_disposition: 'ISOLATED_ADMITTED',
      officer_notes: 'Washed a body at a funeral in Ibrelia.',
      case_status: 'DISPOSITIONED',
      notification_status: 'CLOSED',
      alert: { status: 'OPEN', risk_level: 'CRITICAL' },
      symptoms: expect.arrayContaining([
        expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }),
        expect.objectContaining({ symptom_code: 'cough', is_present: 0 }),
      ]),
      exposures: [expect.objectContaining({ exposure_code: 'CONTACT_DEAD_BODY', response: 'YES' })],
      actions: [expect.objectContaining({ action_code: 'ISOLATION_PRECAUTIONS' })],
      travel_countries: [expect.objectContaining({ country_code: 'QB' })],
      suspected_diseases: { length: 3 },
    })
})
