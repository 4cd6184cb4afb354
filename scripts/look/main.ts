/*
 * Builds the application, serves it from a temporary folder and walks through its screens in a
 * browser, printing findings and saving pictures. The server is seeded while a first page loads;
 * that page then yields the list of screens, from which the visits are made. Visits are grouped by
 * role, and each group gets a browser context of its own, signed in and filled with the seeded
 * records. An error ends the run with exit code 1, and the temporary folder is removed either way.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from '@playwright/test'
import { build, type Plugin } from 'vite'
import { accountsOf } from '@server/accounts'
import { startServer } from '@server/app'
import { prepareDemoPasses } from '@server/demoPasses'
import { permissionFlagsForRole } from '@/access/session'
import type { Role } from '@/access/roles'
import { withoutHints } from '../../e2e/support'
import viteConfig from '../../vite.config'
import { examine } from './examine'
import { seed, type DeviceRecords, type Seeded } from './seed'
import { visitsFor, type Screen, type Visit } from './visits'

const PICTURES = 'test-results/look'
const AT_ONCE = 4
const SHOWN = 6

/** Without what old browsers need, and with Vue's own warnings, which the finished build leaves out. */
async function buildQuickly(outDir: string): Promise<void> {
  // A plugin may itself be a list of plugins, so the lists are flattened before names are
  // compared.
  const plugins = (viteConfig.plugins as Plugin[])
    .flat()
    .filter(({ name }) => !name.startsWith('vite:legacy'))
  // The configuration is passed in by hand. With configFile on, Vite would load the file again and
  // bring back the plugins left out here.
  await build({
    ...viteConfig,
    configFile: false,
    mode: 'development',
    logLevel: 'warn',
    plugins,
    build: { ...viteConfig.build, outDir, emptyOutDir: true, minify: false },
  })
}

const readScreens = (page: Page): Promise<Screen[]> =>
  page.evaluate(() => {
    // Vue leaves the application on the element it is mounted on, so this works only once the page
    // has started.
    const app = (document.querySelector('#app') as unknown as { __vue_app__: import('vue').App }).__vue_app__
    return app.config.globalProperties.$router
      .getRoutes()
      .filter(({ name }) => name)
      .map(({ name, path }) => ({ name: String(name), path }))
  })

const putOnDevice = (page: Page, records: DeviceRecords) =>
  page.evaluate(async (stores) => {
    // Opened without a version, so it takes the database as it stands. The stores must exist
    // already, as nothing here creates them.
    const db = await new Promise<IDBDatabase>((resolve, reject) => {
      const opening = indexedDB.open('poe_offline_db')
      opening.onsuccess = () => resolve(opening.result)
      opening.onerror = () => reject(opening.error)
    })
    const transaction = db.transaction(Object.keys(stores), 'readwrite')
    for (const [store, rows] of Object.entries(stores))
      for (const row of rows) transaction.objectStore(store).put(row)
    // Waits for the whole transaction, not for single puts, so that the records are stored before
    // a screen is opened.
    await new Promise((resolve, reject) => {
      transaction.oncomplete = resolve
      transaction.onerror = reject
    })
    db.close()
  }, records)

/**
 * Each call makes a new context with storage of its own, so roles don't see each other's session
 * or database. The caller closes the context.
 */
async function newPage(browser: Browser, baseURL: string): Promise<Page> {
  const context = await browser.newContext({
    bypassCSP: true,
    baseURL,
    hasTouch: true,
    reducedMotion: 'reduce',
  })
  // The runner's compiler names functions through this helper, in the page too.
  await context.addInitScript('globalThis.__name = (each) => each')
  return context.newPage()
}

/** Past the form, which takes its time on purpose. */
async function signIn(page: Page, role: Role): Promise<void> {
  // The page's own request shares cookies with its context, so whatever the login sets holds for
  // the screens too.
  const answer = await page.request.post('/api/auth/login', {
    data: { login: role.toLowerCase(), password: 'screening' },
  })
  const session = {
    ...(await answer.json()).data,
    _permissions: permissionFlagsForRole(role),
    _logged_in_at: new Date().toISOString(),
  }
  // Runs before the scripts of every document opened from now on, so the application finds the
  // session as it starts. It must be registered before the first address is opened.
  await page.addInitScript((record) => sessionStorage.setItem('AUTH_DATA', record), JSON.stringify(session))
}

/**
 * Prints without waiting for anything, so the lines of one screen stay together though several
 * phones work at once. Of nine texts six are shown, then "… and 3 more".
 */
function report({ role, address }: Visit, found: Map<string, string[]>): void {
  console.log(`\n${address}  (${role.toLowerCase()})`)
  for (const [subject, texts] of found) {
    if (!texts.length) continue
    console.log(`  ${subject}:`)
    for (const text of texts.slice(0, SHOWN)) console.log(`    ${text.replace(/\s+/g, ' ').slice(0, 300)}`)
    if (texts.length > SHOWN) console.log(`    … and ${texts.length - SHOWN} more`)
  }
}

/** Opens the role's screens one after the other on one phone. */
async function visitAll(browser: Browser, address: string, visits: Visit[], { device }: Seeded) {
  // The visits must be of one role and at least one, since the first decides who signs in.
  const page = await newPage(browser, address)
  await withoutHints(page)
  await signIn(page, visits[0]!.role)
  await page.goto('/home')
  // A version above 1 shows that the application has set up its database. Opening it earlier could
  // create an empty one without stores.
  await page.waitForFunction(async () => {
    const databases = await indexedDB.databases()
    return databases.some(({ name, version }) => name === 'poe_offline_db' && version! > 1)
  })
  await putOnDevice(page, device)
  for (const visit of visits) {
    report(visit, await examine(page, visit.address, join(PICTURES, visit.picture)))
  }
  await page.context().close()
}

const folder = mkdtempSync(join(tmpdir(), 'port-health-look-'))
const siteDir = join(folder, 'site')
await buildQuickly(siteDir)
const server = await startServer({
  port: Number(process.env.PORT ?? 0),
  dataDir: join(folder, 'data'),
  siteDir,
})
prepareDemoPasses(server.database)
const address = server.address.replace('127.0.0.1', 'localhost')
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH })
try {
  const first = await newPage(browser, address)
  const [seeded] = await Promise.all([
    seed(address, [...accountsOf(server.database).all()]),
    first.goto('/', { waitUntil: 'load' }),
  ])
  const visits = visitsFor(process.argv.slice(2), await readScreens(first), seeded.parameters)
  await first.context().close()

  mkdirSync(PICTURES, { recursive: true })
  // One list of visits for each role, in the order in which the roles first appear.
  const phones = [...new Set(visits.map(({ role }) => role))].map((role) =>
    visits.filter((visit) => visit.role === role),
  )
  // The workers share one queue: with six roles four start at once, and the other two go to
  // whoever is done first. Taking from the queue waits for nothing, so no role is taken twice.
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (let next = phones.shift(); next; next = phones.shift())
        await visitAll(browser, address, next, seeded)
    }),
  )
  console.log(`\nThe pictures are in ${PICTURES}/`)
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  // Sets the code without leaving at once, so that the clean-up below still runs.
  process.exitCode = 1
} finally {
  await browser.close()
  await server.close()
  rmSync(folder, { recursive: true, force: true })
}
