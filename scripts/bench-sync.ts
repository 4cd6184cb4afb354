import { chromium } from '@playwright/test'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'vite'
import { startServer } from '../server/app'
import type { SyncFigures } from './bench-sync-page'

const inRoot = (path: string) => fileURLToPath(new URL(`../${path}`, import.meta.url))

/** Builds the measuring page into a folder that the stand-in server can serve. */
async function buildPage(siteDir: string): Promise<void> {
  await build({
    configFile: false,
    logLevel: 'warn',
    resolve: { alias: { '@': inRoot('src') } },
    build: {
      outDir: siteDir,
      emptyOutDir: true,
      lib: { entry: inRoot('scripts/bench-sync-page.ts'), formats: ['es'], fileName: 'page' },
    },
  })
  writeFileSync(join(siteDir, 'index.html'), '<script type="module" src="/page.js"></script>')
}

async function measureInBrowser(address: string): Promise<SyncFigures> {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
  try {
    const page = await browser.newPage()
    await page.goto(address)
    return await page.evaluate(() =>
      (globalThis as unknown as { measureSync: () => Promise<SyncFigures> }).measureSync(),
    )
  } finally {
    await browser.close()
  }
}

/** Prints how fast the sync engine uploads, and how soon it starts when most records are synchronised. */
export async function benchSync(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-sync-'))
  const siteDir = join(folder, 'site')
  await buildPage(siteDir)
  const server = await startServer({ dataDir: join(folder, 'data'), siteDir })
  try {
    const figures = await measureInBrowser(server.address)
    const { synchronised, waiting, firstCountsMs, startMs, engineRate, bareRate, leftPending } = figures
    console.log(
      `uploads: ${engineRate.toFixed(0)} records a second, a bare loop ${bareRate.toFixed(0)}: ` +
        `${((100 * engineRate) / bareRate).toFixed(0)} % (at least 70 % wanted); ${leftPending} left pending`,
    )
    console.log(
      `${synchronised} synchronised and ${waiting} waiting: first request after ${startMs.toFixed(0)} ms ` +
        `(at most 200 ms wanted); first pending counts of a page ${firstCountsMs.toFixed(0)} ms`,
    )
  } finally {
    await server.close()
    rmSync(folder, { recursive: true })
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await benchSync()
