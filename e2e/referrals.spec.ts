import type { Browser, Page } from '@playwright/test'
import { expect, openAs, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

const QUEUE = '/NotificationsCenter'

/** A phone of its own; what it shows its officer as notices is kept in `notices`. */
async function newDevice(browser: Browser, officer: string, address: string): Promise<Page> {
  const page = await (await browser.newContext()).newPage()
  await page.addInitScript(() => {
    const notices: string[] = []
    class PageNotice extends EventTarget {
      static permission = 'granted'
      constructor(title: string, { body }: { body: string }) {
        super()
        notices.push(`${title}: ${body}`)
      }
    }
    Object.assign(window, { notices, Notification: PageNotice })
  })
  await openAs(page, officer, address)
  return page
}

const noticesOf = (page: Page, name: string) =>
  page.evaluate(
    (about) => (window as unknown as { notices: string[] }).notices.filter((text) => text.includes(about)),
    name,
  )

const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name })

async function refer(page: Page, name: string): Promise<void> {
  await page.getByLabel('Temperature value').fill('39.2')
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByRole('radio', { name: 'Symptoms present' }).click()
  await page.getByLabel('Traveler full name').fill(name)
  await page.getByRole('button', { name: 'Capture record' }).click()
}

test('a traveller referred on one phone waits on the other, until the screening is voided', async ({
  browser,
}) => {
  // Two phones, and two polls to wait for.
  test.slow()
  const name = `Ilse Varnholt ${Date.now()}`
  const secondary = await newDevice(browser, 'poe_secondary', QUEUE)
  await expect(secondary.getByText('Live')).toBeVisible()
  const primary = await newDevice(browser, 'poe_admin', '/PrimaryScreening')
  await refer(primary, name)

  await secondary.getByLabel('Search referrals').fill(name)
  await expect(card(secondary, name)).toContainText('CRITICAL', { timeout: 12_000 })
  expect(await noticesOf(secondary, name)).toHaveLength(1)

  // The phone that made the referral knows the server's by now, and lists the traveller once.
  await primary.goto(QUEUE)
  await primary.getByLabel('Search referrals').fill(name)
  await expect(primary.getByText(/^1 result/)).toBeVisible()
  await expect(card(primary, name)).toHaveCount(1)
  expect(await noticesOf(primary, name)).toEqual([])

  await primary.goto('/PrimaryScreening')
  await primary.getByRole('tab', { name: 'Records' }).click()
  await primary.getByRole('button', { name }).click()
  await primary.getByRole('button', { name: 'Void This Record' }).click()
  await primary.getByLabel('Void reason').fill('Entered for the wrong traveller')
  await primary.getByRole('button', { name: 'Confirm Void' }).click()
  await expect(card(secondary, name)).toContainText('CLOSED', { timeout: 12_000 })
})

test('a referral is cancelled only after a second thought, and opens into its case', async ({ browser }) => {
  const name = `Marit Oden ${Date.now()}`
  const page = await newDevice(browser, 'poe_admin', '/PrimaryScreening')
  await refer(page, name)
  await expect(page.getByText('Saved · Referral Created')).toBeVisible()
  await page.goto(QUEUE)
  await page.getByRole('tab', { name: 'Open' }).click()
  await page.getByLabel('Search referrals').fill('Nobody')
  await expect(page.getByText('Try a different filter or search term.')).toBeVisible()
  await page.getByLabel('Search referrals').fill(name)
  await card(page, name).getByRole('button', { name }).click()
  await expect(page.getByText('Awaiting secondary screening')).toBeVisible()
  await page.getByRole('button', { name: 'Cancel Referral' }).click()
  await page.getByRole('button', { name: 'Keep Referral' }).click()
  await expect(page.getByText('Cancel This Referral?')).toBeHidden()

  await card(page, name).getByRole('button', { name: 'Screen Now' }).click()
  await expect(page).toHaveURL(/\/secondary-screening\/[\w-]{36}$/)
})

test('the contacts of a case are written down offline and reach the server later', async ({
  page,
  context,
}) => {
  const surname = `Okoro${Date.now()}`
  await openAs(page, 'poe_secondary', '/contact-tracing/315')
  await expect(page.getByText('Linked to case: 315')).toBeVisible()
  const save = page.getByRole('button', { name: 'Save & flag DRRT' })
  await expect(save).toBeDisabled()
  await storedForOffline(page)
  await page.getByRole('button', { name: 'Destination district (DRRT)' }).click()
  await page.getByRole('listbox').getByRole('option').nth(1).click()

  await context.setOffline(true)
  await page.getByLabel('Surname').fill(surname)
  await page.getByRole('button', { name: 'Add contact' }).click()
  await expect(page.getByLabel('Surname').nth(1)).toBeFocused()
  // The phone ends the page in the background.
  await page.reload()
  await expect(page.getByLabel('Surname').first()).toHaveValue(surname)
  await save.click()
  await expect(page.getByText('Saved 1 contact(s). Syncing to DRRT…')).toBeVisible()
  await expect(page.getByText('Skipped — no identifying detail.')).toBeVisible()

  await context.setOffline(false)
  const received = async () => {
    const answer = await page.request.get('/__test/requests?path=/traced-contacts')
    const requests = (await answer.json()) as { body: { surname: string }; status: number }[]
    return requests.filter(({ body }) => body.surname === surname)
  }
  await expect
    .poll(received, { timeout: 12_000 })
    .toMatchObject([
      { status: 200, body: { secondary_screening_id: 315, destination_district_id: expect.any(Number) } },
    ])
})
