import { expect, test, type Page } from '@playwright/test'
import { openAs } from './support'

const SUPERVISOR = 3
const NATIONAL_ADMIN = 1
/** The case that the server starts with. */
const CASE = 1

async function ask(page: Page, method: string, path: string, user = SUPERVISOR, data?: object) {
  // By its number: the test client's search for "localhost" now and then takes 5 s.
  const server = `http://127.0.0.1:${new URL(page.url()).port}/api`
  const body = data && { user_id: user, actor_user_id: user, ...data }
  const answer = await page.request.fetch(`${server}${path}?user_id=${user}`, { method, data: body })
  return (await answer.json()).data
}

/** An alert of this test alone, with something that holds it open. */
async function raiseAlert(page: Page): Promise<number> {
  await page.goto('/')
  const client_uuid = crypto.randomUUID()
  const { id } = await ask(page, 'POST', '/alerts', SUPERVISOR, {
    client_uuid,
    created_by_user_id: 6,
    secondary_screening_id: CASE,
    alert_code: 'VHF_TEST',
    alert_title: 'Suspected fever',
    risk_level: 'HIGH',
    routed_to_level: 'DISTRICT',
  })
  await ask(page, 'POST', `/alerts/${id}/followups`, SUPERVISOR, {
    client_uuid: crypto.randomUUID(),
    created_by_user_id: SUPERVISOR,
    action_code: 'CUSTOM',
    action_label: 'Trace the seat neighbours',
    blocks_closure: true,
  })
  return id
}

test('an alert is taken without a network and closed once nothing holds it open', async ({
  page,
  context,
}) => {
  const id = await raiseAlert(page)
  const held = () => ask(page, 'GET', `/alerts/${id}/case-file`)
  await openAs(page, 'district_supervisor', `/alerts/${id}/war-room`)

  await expect(page.getByText('VHF_TEST')).toBeVisible()
  await context.setOffline(true)
  await page.getByRole('button', { name: 'Acknowledge' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Acknowledge' }).click()
  await expect(page.getByText('1 queued · offline')).toBeVisible()
  expect((await held()).alert.status).toBe('OPEN')
  await context.setOffline(false)
  await expect.poll(async () => (await held()).alert.status).toBe('ACKNOWLEDGED')
  await expect(page.getByText('1 queued')).toHaveCount(0)

  await page.getByRole('button', { name: 'Close case' }).click()
  await page.getByRole('button', { name: 'Resolved — recovered' }).click()
  await page.getByRole('button', { name: 'Done', exact: true }).click()
  await page.getByRole('button', { name: 'All clear → confirm' }).click()
  await expect(page.getByText('Clinically managed')).toBeVisible()
  await page.waitForTimeout(600) // the button is deaf to the second of two taps
  await page.getByRole('button', { name: 'Confirm — close alert' }).click()
  await expect.poll(async () => (await held()).alert.status).toBe('CLOSED')
  expect(await held()).toMatchObject({
    alert: { close_category: 'RESOLVED' },
    case_outcome: { clinical_outcome: 'RECOVERED' },
  })
  await expect(page.getByRole('button', { name: 'Add comment' })).toBeVisible()
})

test('nobody declares an emergency by a tap that was meant for something else', async ({ page }) => {
  const id = await raiseAlert(page)
  const declaredAt = async () =>
    (await ask(page, 'GET', `/alerts/${id}/case-file`, NATIONAL_ADMIN)).alert.pheic_declared_at
  await openAs(page, 'national_admin', `/alerts/${id}/war-room`)

  const acknowledge = await page.getByRole('button', { name: 'Acknowledge' }).boundingBox()
  await page.getByRole('button', { name: 'More actions' }).click()
  const declare = page.getByRole('button', { name: 'Declare PHEIC' })
  await declare.click()
  await page.waitForTimeout(1200)
  const { y, height } = (await declare.boundingBox())!
  expect(y + height).toBeLessThan(acknowledge!.y)
  expect(await declaredAt()).toBeFalsy()

  await declare.dblclick()
  await expect.poll(declaredAt).toBeTruthy()
  const { timeline } = await ask(page, 'GET', `/alerts/${id}/case-file`, NATIONAL_ADMIN)
  expect(timeline.filter((event: { severity: string }) => event.severity === 'CRITICAL')).toHaveLength(1)
})
