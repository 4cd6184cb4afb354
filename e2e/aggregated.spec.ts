import { button } from './caseSteps'
import { expect, openAs, signedIn, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

test('a template designed in the capital is filled at a border post offline, and arrives once', async ({
  browser,
}) => {
  test.slow()
  const name = `Ferry tally ${Date.now()}`
  const capital = await (await browser.newContext()).newPage()
  await openAs(capital, 'national_admin', '/admin/aggregated-wizard')
  await capital.getByLabel('Report name').fill(name)
  await button(capital, 'Next').click()
  await capital.getByRole('button', { name: /Blank/ }).click()
  for (let step = 2; step < 5; step += 1) await button(capital, 'Next').click()
  await capital.getByRole('button', { name: /Publish to all POEs/ }).dblclick()
  await expect(capital).toHaveURL(/aggregated-data$/)

  const context = await browser.newContext()
  const post = await context.newPage()
  await openAs(post, 'poe_data_officer', '/aggregated-data')
  await expect(post.getByRole('button', { name })).toBeVisible()
  await storedForOffline(post)
  await context.setOffline(true)
  await post.getByRole('button', { name }).click()
  await button(post, 'Next').click()
  const screened = post.getByLabel('Total screened')
  await screened.click()
  // Some browsers leave the cursor before the 0 that stands there.
  await screened.evaluate((field: HTMLInputElement) => field.setSelectionRange(0, 0))
  await screened.pressSequentially('12')
  await post.getByLabel('Total male').click()
  await post.keyboard.type('10')
  await button(post, 'Next').click()
  await button(post, 'Next').click()
  await button(post, 'Submit report').dblclick()
  await expect(post.getByText('Report saved')).toBeVisible()

  const { id } = await signedIn(capital)
  const code = `${name.toUpperCase().replaceAll(' ', '_')}_V1`
  async function reports() {
    const answer = await capital.request.get(`/api/aggregated?user_id=${id}`)
    const { data } = (await answer.json()) as {
      data: { items: { template_code: string; total_screened: number; total_male: number }[] }
    }
    return data.items
      .filter(({ template_code }) => template_code === code)
      .map(({ total_screened, total_male }) => [total_screened, total_male])
  }
  expect(await reports()).toEqual([])
  await context.setOffline(false)
  await expect.poll(reports, { timeout: 20_000 }).toEqual([[12, 10]])
})

test('a half-typed column waits with its own template', async ({ page }) => {
  await openAs(page, 'national_admin', '/admin/aggregated-templates')
  const key = page.getByLabel('Key (machine name)')
  async function addColumn(): Promise<void> {
    await page.getByRole('button', { name: '+ Add column' }).click()
    await expect(key).toBeVisible()
  }
  async function chooseTally(): Promise<void> {
    await page.getByRole('tab', { name: /Daily POE tally/ }).click()
    await expect(page.getByText('DAILY_POE_TALLY_V1')).toBeVisible()
  }
  await chooseTally()
  await addColumn()
  await key.fill('ferry_crew')
  await page.reload()
  await addColumn()
  await expect(key).toHaveValue('')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await chooseTally()
  await addColumn()
  await expect(key).toHaveValue('ferry_crew')
})

test('whoever has left a column while it was being added hears that it was not', async ({ page }) => {
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/columns?*', async (route) => {
    await answered
    await route.abort()
  })
  await openAs(page, 'national_admin', '/admin/aggregated-templates')
  const sheet = page.locator('ion-modal.show-modal')
  const addColumn = () => page.getByRole('button', { name: '+ Add column' }).click()
  await addColumn()
  await sheet.getByLabel('Key (machine name)').fill('ferry_crew')
  await sheet.getByLabel('Label').fill('Ferry crew')
  await sheet.getByRole('button', { name: 'Add column' }).click()
  await sheet.getByRole('button', { name: 'Cancel' }).click()
  await expect(sheet).toHaveCount(0)
  await addColumn()
  await expect(sheet).toBeVisible()
  answer()
  await expect(page.getByText('Ferry crew: Add failed')).toBeVisible()
  await expect(sheet.getByRole('alert')).toHaveCount(0)
})
