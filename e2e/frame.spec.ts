import type { Page } from '@playwright/test'
import { expect, openAs, signIn, signInCard, storedForOffline, test } from './support'

test.use({ serviceWorkers: 'allow' })

test('a wrong password is refused with the name kept, the right one opens the welcome guide', async ({
  page,
}) => {
  const refused: string[] = []
  page.on('console', (line) => {
    if (/Content Security Policy/.test(line.text())) refused.push(line.text())
  })
  await page.goto('/')
  await page.getByLabel('Username or email').fill('poe_primary')
  await page.getByLabel('Password', { exact: true }).fill('guess')
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await expect(page.getByRole('alert')).toBeVisible()
  await expect(page.getByLabel('Username or email')).toHaveValue('poe_primary')
  await expect(page.getByLabel('Password', { exact: true })).toHaveValue('')
  await signIn(page, 'poe_primary')
  await expect(page).toHaveURL(/\/welcome$/)
  expect(refused).toEqual([])
})

test('after one visit the application starts and signs in without a network', async ({ page, context }) => {
  await page.goto('/')
  await signIn(page, 'poe_primary')
  await storedForOffline(page)
  await context.setOffline(true)

  await page.goto('/home')
  await expect(page.getByRole('button', { name: 'Start screening' })).toBeVisible()
  await expect(page.getByText('Offline -- showing cached data')).toBeVisible()

  const later = await context.newPage()
  await later.goto('/')
  await expect(later.getByText('Offline — verifying with saved credentials')).toBeVisible()
  await signIn(later, 'POE_Primary')
  await later.goto('/sync')
  await expect(later.getByRole('heading', { level: 1 })).toBeVisible()
})

test('a file opened in the tab does not become the offline start page', async ({ page, context }) => {
  await page.goto('/')
  await storedForOffline(page)
  await page.goto('/favicon.png')
  await context.setOffline(true)
  await page.goto('/')
  await expect(signInCard(page)).toBeVisible()
})

async function signOut(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('navigation', { name: 'Application navigation' }).getByText('Sign Out').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign Out' }).click()
  await expect(signInCard(page)).toBeVisible()
}

test("on a shared phone Back leads home, not to the last officer's screens", async ({ page }) => {
  await openAs(page, 'poe_secondary', '/secondary-screening/records')
  await page.goto('/home')
  await signOut(page)
  await signIn(page, 'poe_primary')
  await page.goBack()
  await expect(page).toHaveURL(/\/home$/)
  await expect(page.getByRole('button', { name: 'Start screening' })).toBeVisible()
})

test('after a reload Back leads on through the screens before, and buttons open theirs', async ({ page }) => {
  await openAs(page, 'poe_primary')
  await page.getByRole('button', { name: 'Start screening' }).click()
  const question = page.getByText('Symptoms present?')
  await expect(question).toBeVisible()
  await page.reload()
  await expect(question).toBeVisible()
  await page.goBack()
  await page.getByRole('button', { name: 'Start screening' }).click()
  await expect(question).toBeVisible()
  await expect(page.getByRole('button', { name: 'Start screening' })).toBeHidden()
})

test('where Forward went two steps after a reload, Back opens the screen between', async ({ page }) => {
  await openAs(page, 'poe_primary', '/welcome')
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('navigation', { name: 'Application navigation' }).getByText('Dashboard').click()
  await page.getByRole('button', { name: 'Start screening' }).click()
  await expect(page).toHaveURL(/\/PrimaryScreening$/)
  await page.evaluate(() => history.go(-2))
  await expect(page).toHaveURL(/\/welcome$/)
  await page.reload()
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible()
  await page.evaluate(() => history.go(2))
  await expect(page.getByText('Symptoms present?')).toBeVisible()
  await page.goBack()
  await expect(page.getByRole('button', { name: 'Start screening' })).toBeVisible()
})

test('where the officer before has forgotten his PIN, the next one comes back to his own welcome', async ({
  page,
}) => {
  await openAs(page, 'poe_secondary', '/welcome')
  await page.evaluate(() => sessionStorage.removeItem('AUTH_DATA'))
  await page.reload()
  await signIn(page, 'poe_primary')
  await page.getByRole('button', { name: 'Menu' }).click()
  const menu = page.getByRole('navigation', { name: 'Application navigation' })
  await menu.getByText('Primary Screening', { exact: true }).click()
  await expect(page).toHaveURL(/\/PrimaryScreening$/)
  await page.goBack()
  await expect(page).toHaveURL(/\/welcome$/)
})

test('a role sees and opens its own screens only', async ({ page }) => {
  await openAs(page, 'screener', '/Users')
  await expect(page).toHaveURL(/\/home$/)
  await page.getByRole('button', { name: 'Menu' }).click()
  const menu = page.getByRole('navigation', { name: 'Application navigation' })
  await expect(menu.getByText('Primary Screening', { exact: true })).toBeVisible()
  await expect(menu.getByText('Manage Users')).toHaveCount(0)

  await page.keyboard.press('Escape')
  await signOut(page)
  await expect(page.locator('#main-content')).toHaveAttribute('inert', '')
})
