import { expect, openAs, signIn, test, withoutHints } from './support'

test('an upgrade that another tab holds up says what to do, and goes on by itself', async ({
  page,
  context,
}) => {
  const older = await context.newPage()
  await older.goto('/favicon.png')
  await older.evaluate(
    () =>
      new Promise((resolve) => {
        const opening = indexedDB.open('poe_offline_db', 17)
        opening.onupgradeneeded = () => opening.result.createObjectStore('alerts', { keyPath: 'client_uuid' })
        opening.onsuccess = resolve
      }),
  )
  await withoutHints(page)
  await page.goto('/')
  const notice = page.getByText('close the other tabs of this application')
  await signIn(page, 'poe_primary')
  await expect(notice).toBeVisible()
  await older.close()
  await expect(notice).toHaveCount(0)
})

test('records that the browser has deleted are missed', async ({ page }) => {
  await page.route('**/api/primary-screenings', (route) => route.abort())
  await openAs(page, 'poe_primary', '/PrimaryScreening')
  await page.getByRole('radio', { name: '→ Entry' }).click()
  await page.getByRole('radio', { name: '♀ Female' }).click()
  await page.getByRole('radio', { name: 'No symptoms' }).click()
  await page.getByRole('button', { name: 'Capture record' }).click()
  await expect.poll(() => page.evaluate(() => localStorage.getItem('poe.records_waiting'))).toBe('1')

  await page.goto('/favicon.png')
  await page.evaluate(
    () =>
      new Promise((resolve) => {
        indexedDB.deleteDatabase('poe_offline_db').onsuccess = resolve
      }),
  )
  await page.goto('/home')
  const notice = page.getByText('1 had not been uploaded and are lost.')
  await expect(notice).toBeVisible()
  await page.reload()
  await expect(notice).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  await page.reload()
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible()
  await expect(notice).toHaveCount(0)
})
