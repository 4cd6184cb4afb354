import type { Page } from '@playwright/test'
import { expect, openAs, test } from './support'

/** A weekly report, stored without telling the page. */
async function saveReport(page: Page): Promise<void> {
  await page.waitForFunction(() => '__POE_CENTRAL_DB__' in globalThis)
  await page.evaluate(async () => {
    const officer = JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}')
    const { __POE_CENTRAL_DB__: database } = globalThis as unknown as {
      __POE_CENTRAL_DB__: Promise<{ put: (store: string, record: object) => Promise<unknown> }>
    }
    await (
      await database
    ).put('aggregated_submissions', {
      client_uuid: crypto.randomUUID(),
      poe_code: officer.poe_code,
      created_by_user_id: officer.id,
      period_start: '2026-03-01 00:00:00',
      period_end: '2026-03-07 23:59:59',
      total_screened: 12,
      sync_status: 'UNSYNCED',
      record_version: 1,
    })
  })
}

test('a report waits in the sync centre while the server is down, and is sent from there', async ({
  page,
  context,
}) => {
  test.slow()
  await openAs(page, 'poe_data_officer')
  // Else it would go out by itself before anybody looks.
  const closeServer = () =>
    page.route('**/api/aggregated', (route) =>
      route.fulfill({ status: 503, json: { success: false, message: 'Closed for maintenance' } }),
    )
  await closeServer()
  await saveReport(page)
  await page.goto('/sync')
  const syncNow = page.getByRole('button', { name: 'Sync Now' })
  await expect(page.getByText('1 records queued')).toBeVisible()
  await syncNow.click()
  await expect(page.getByRole('alert')).toContainText('Closed for maintenance')
  await expect(page.getByText('1 records queued')).toBeVisible()

  await context.setOffline(true)
  await expect(page.getByText('Offline — data safely stored')).toBeVisible()
  await expect(syncNow).toBeDisabled()
  await context.setOffline(false)

  // Held back until the tap has found what waits: the sync engine would be faster.
  let openServer = () => {}
  const opened = new Promise<void>((resolve) => (openServer = resolve))
  await page.route('**/api/aggregated', async (route) => {
    await opened
    await route.continue()
  })
  await syncNow.click()
  await expect(page.getByText('1 of 1')).toBeVisible()
  openServer()
  await expect(page.getByText('Sync complete — 1 uploaded')).toBeVisible()
  await expect(page.getByRole('heading', { name: 'Everything in sync' })).toBeVisible()
  await expect(syncNow).toBeDisabled()

  // Another tab may have stored something without a word.
  await closeServer()
  await saveReport(page)
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect(page.getByText('1 records queued')).toBeVisible()

  await page.getByRole('button', { name: 'Technical details' }).click()
  await page.getByRole('button', { name: 'Run checks' }).click()
  await expect(page.getByText('Every SYNCED record carries a server id.')).toBeVisible()
  await expect(page.getByRole('img', { name: 'Passed' })).toHaveCount(8)
})
