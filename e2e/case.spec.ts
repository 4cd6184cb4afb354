import type { Page } from '@playwright/test'
import { button, chooseCountry, fillProfile, openCase, refer } from './caseSteps'
import { expect, openAs, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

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
  await openCase(page, name)

  // What is missing says so, and leads there.
  await button(page, 'Fix 5 fields to continue').click({ force: true })
  await expect(page.getByLabel('Age in years')).toBeFocused()
  await fillProfile(page)
  for (const [at, country] of ['Ibrelia', 'Dornesa', 'Andorra'].entries()) {
    await page.getByRole('button', { name: 'Add Country' }).click()
    await chooseCountry(page, `Country ${at + 1}`, country)
  }
  // A nervous double tap does not skip the symptoms.
  await button(page, 'Next').dblclick({ delay: 80 })

  await expect(page.getByText('1 present')).toBeVisible()
  await button(page, 'Bleeding').click()
  await button(page, 'Cough').dblclick()
  await expect(page.getByText('2 present')).toBeVisible()
  await button(page, 'Next').click()
  const burial = page.getByRole('group', { name: /dead body/ })
  await burial.getByRole('button', { name: 'Yes' }).click()

  // The phone is switched off before anything of this step was saved.
  await page.waitForTimeout(1500)
  await page.reload()
  await expect(page.getByLabel('Age in years')).toHaveValue('34')
  await page.getByRole('button', { name: 'Step 3: Exposures' }).click()
  await expect(burial.getByRole('button', { name: 'Yes' })).toHaveAttribute('aria-pressed', 'true')

  await button(page, 'Analyse →').click()
  await expect(page.getByText('VHF PROTOCOL ACTIVATED')).toBeVisible()
  await button(page, 'Review complete — Disposition →').click()
  await page.getByRole('button', { name: 'Tap to record: Isolation' }).click()
  await button(page, 'Isolation').click()
  await page.getByLabel('Officer notes').fill('Washed a body at a funeral in Ibrelia.')
  const form = page.url()
  await button(page, 'Save & Disposition').click()
  await expect(page).toHaveURL(/NotificationsCenter/)
  expect(await caseOnServer(page, name)).toBeNull()
  await page.goto(form)
  await expect(page.getByText('Case Already Dispositioned')).toBeVisible()
  await expect(page.getByRole('heading', { name: 'Case Finished' })).toBeVisible()

  await context.setOffline(false)
  await expect
    .poll(() => caseOnServer(page, name), { timeout: 20_000 })
    .toMatchObject({
      traveler_age_years: 34,
      traveler_nationality_country_code: 'QT',
      // As the officer read it from the clock on the wall, wherever he is.
      arrival_datetime: '2026-03-10 11:05:00',
      temperature_value: 38.9,
      syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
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
      travel_countries: ['QB', 'QT', 'AD'].map((country_code) => expect.objectContaining({ country_code })),
      suspected_diseases: { length: 3 },
    })
})
