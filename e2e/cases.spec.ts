import type { APIRequestContext, Page } from '@playwright/test'
import { expect, openAs, test } from './support'

const REGISTER = '/secondary-screening/records'

const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name })

/** A case that an officer on another device has finished. */
async function finishedElsewhere(request: APIRequestContext, name: string): Promise<string> {
  const post = async (path: string, data: object) => {
    const answer = await request.post(`/api${path}`, { data })
    expect(answer.ok(), path).toBe(true)
    return (await answer.json()).data
  }
  const signedIn = await post('/auth/login', { login: 'poe_secondary', password: 'screening' })
  const { id: user_id, poe_code, country_code } = signedIn.user ?? signedIn
  const at = new Date().toISOString()
  const screening = await post('/primary-screenings', {
    client_uuid: crypto.randomUUID(),
    captured_by_user_id: user_id,
    poe_code,
    country_code,
    traveler_direction: 'ENTRY',
    gender: 'FEMALE',
    traveler_full_name: name,
    temperature_value: 39.2,
    temperature_unit: 'C',
    symptoms_present: 1,
    captured_at: at,
    record_version: 1,
  })
  const client_uuid = crypto.randomUUID()
  const { id } = await post('/secondary-screenings', {
    client_uuid,
    opened_by_user_id: user_id,
    primary_screening_id: screening.id,
    opened_at: at,
    record_version: 1,
  })
  const sync = `/secondary-screenings/${id}/sync`
  await post(sync, { user_id, case_status: 'IN_PROGRESS', record_version: 0 })
  await post(sync, {
    user_id,
    record_version: 4,
    case_status: 'DISPOSITIONED',
    traveler_full_name: name,
    traveler_gender: 'FEMALE',
    phone_number: '+1005550101',
    temperature_value: 39.2,
    temperature_unit: 'C',
    risk_level: 'CRITICAL',
    syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
    final_disposition: 'ISOLATED_ADMITTED',
    dispositioned_at: at,
    symptoms: [{ symptom_code: 'bleeding', is_present: 1 }],
    exposures: [{ exposure_code: 'CONTACT_DEAD_BODY', response: 'YES' }],
  })
  return client_uuid
}

test('a case of another device opens from its address, whole, and stays for the time without a network', async ({
  page,
  request,
  context,
}) => {
  const name = `Mirela Sava ${Date.now()}`
  await openAs(page, 'poe_secondary')
  const uuid = await finishedElsewhere(request, name)
  await page.goto(`${REGISTER}?open=${uuid}`)
  const sheet = page.locator('ion-modal').filter({ hasText: name })
  await expect(sheet.getByText('CRITICAL RISK')).toBeVisible()
  await sheet.getByRole('tab', { name: 'Traveler' }).click()
  await expect(sheet.getByText('+1005550101')).toBeVisible()
  await sheet.getByRole('tab', { name: 'AI Analysis' }).click()
  await expect(sheet.getByText('Probable VHF — Full Criteria Met')).toBeVisible()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await expect(sheet).toBeHidden()

  await context.setOffline(true)
  await page.getByRole('button', { name: 'Filters', exact: true }).click()
  await page.getByRole('button', { name: 'VHF' }).click()
  await page.getByRole('button', { name: 'Isolated' }).click()
  // A day takes the place of a month that was chosen before.
  await page.getByRole('button', { name: new Date().getMonth() ? 'Jan' : 'Jun', exact: true }).click()
  await page.getByLabel('From').fill(new Date(Date.now() - 2 * 86_400_000).toISOString().slice(0, 10))
  await page.getByRole('button', { name: 'Filters', exact: true }).click()
  await page.getByLabel('Search records').fill(name.split(' ').reverse().join(' '))
  await expect(page.getByText('1 result', { exact: true })).toBeVisible()
  await card(page, name).getByRole('button', { name }).click()
  await sheet.getByRole('tab', { name: 'Clinical' }).click()
  await expect(sheet.getByText('bleeding')).toBeVisible()
})
