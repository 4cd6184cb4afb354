import { ask, NATIONAL_ADMIN, raiseAlert } from './alertSupport'
import { expect, openAs, test } from './support'

test('an alert is taken without a network and closed once nothing holds it open', async ({
  page,
  context,
}) => {
  const { id, code } = await raiseAlert(page, { isHeldOpen: true })
  const held = () => ask(page, 'GET', `/alerts/${id}/case-file`)
  await openAs(page, 'district_supervisor', `/alerts/${id}/war-room`)

  await expect(page.getByText(code)).toBeVisible()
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
  await page.getByRole('button', { name: 'N/A', exact: true }).click()
  const onwards = page.getByRole('button', { name: 'All clear → confirm' })
  await expect(onwards).toBeVisible()
  await expect(page.getByText('NOT APPLICABLE')).toBeVisible()
  await onwards.click()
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
  const { id } = await raiseAlert(page)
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

test('a tapped notice opens its alert without the sheet of another, which waits where it was', async ({
  page,
}) => {
  const { id } = await raiseAlert(page)
  const other = await raiseAlert(page)
  await openAs(page, 'district_supervisor', `/alerts/${id}/war-room`)
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('button', { name: 'Reassign owner' }).click()
  const reason = page.getByLabel('Reason')
  await reason.fill('Night shift')
  await page.evaluate(
    (route) => dispatchEvent(new CustomEvent('app:deep-link', { detail: { route } })),
    `/alerts/${other.id}/war-room`,
  )
  await expect(page.getByText(other.code)).toBeVisible()
  await expect(reason).toBeHidden()
  await page.goBack()
  await expect(reason).toHaveValue('Night shift')
})
