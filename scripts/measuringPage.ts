/* Runs a script of `src` in a browser of its own, served by the stand-in server. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from '@playwright/test'
import { build } from 'vite'
import { startServer } from '../server/app'

const inRoot = (path: string) => fileURLToPath(new URL(`../${path}`, import.meta.url))

/** Builds the script into a folder that the server can serve. */
async function buildPage(script: string, siteDir: string): Promise<void> {
  await build({
    configFile: false,
    logLevel: 'warn',
    resolve: { alias: { '@': inRoot('src') } },
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      outDir: siteDir,
      emptyOutDir: true,
      lib: { entry: inRoot(script), formats: ['es'], fileName: 'page' },
    },
  })
  writeFileSync(join(siteDir, 'index.html'), '<script type="module" src="/page.js"></script>')
}

async function runMeasure<Figures>(address: string, slowed: number): Promise<Figures> {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || '/usr/bin/chromium' })
  try {
    const page = await browser.newPage()
    await page.goto(address)
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Emulation.setCPUThrottlingRate', { rate: slowed })
    return await page.evaluate(() => (globalThis as unknown as { measure: () => Promise<Figures> }).measure())
  } finally {
    await browser.close()
  }
}

/** What the script's global function `measure` answers. `slowed` makes the processor that many times slower. */
export async function measureInBrowser<Figures>(script: string, slowed = 1): Promise<Figures> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const siteDir = join(folder, 'site')
  await buildPage(script, siteDir)
  const server = await startServer({ dataDir: join(folder, 'data'), siteDir })
  try {
    return await runMeasure<Figures>(server.address, slowed)
  } finally {
    await server.close()
    rmSync(folder, { recursive: true })
  }
}
