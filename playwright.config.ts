import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { defineConfig } from '@playwright/test'
import { HOUR_MS } from './src/core/durations'
import type { PhoneOptions } from './e2e/support'

const port = Number(process.env.E2E_PORT ?? 8097)
// One folder for the runner and its workers, which read this file again.
process.env.E2E_DATA_DIR ??= mkdtempSync(join(tmpdir(), 'port-health-'))

// A relative path would be looked for among the system's own.
const FONTCONFIG_FILE = join(import.meta.dirname, 'e2e/fonts.conf')
const executablePath = process.env.CHROMIUM_PATH || '/usr/bin/chromium'
const addressOf = (index: number) => `http://localhost:${port + index}`

/** Every journey is played in two worlds: on another phone, at another hour, against another server. */
const serverOf = (index: number, env: Record<string, string> = {}) => ({
  command: 'npx tsx server/main.ts',
  url: `${addressOf(index)}/`,
  reuseExistingServer: false,
  env: {
    PORT: String(port + index),
    DATA_DIR: join(process.env.E2E_DATA_DIR!, String(index)),
    DEMO_PASSWORD: 'screening',
    TEST_CONTROLS: '1',
    ...env,
  },
})

export default defineConfig<object, PhoneOptions>({
  testDir: 'e2e',
  outputDir: 'test-results/journeys',
  timeout: 45_000,
  fullyParallel: true,
  workers: 6,
  retries: 0,
  expect: { timeout: 10_000 },
  use: {
    hasTouch: true,
    // It stores the whole application for each new phone: journeys that start without a network allow it.
    serviceWorkers: 'block',
    screenshot: 'only-on-failure',
    launchOptions: { executablePath },
  },
  projects: [
    { name: 'here', use: { baseURL: addressOf(0), viewport: { width: 390, height: 844 } } },
    {
      name: 'elsewhere',
      use: {
        baseURL: addressOf(1),
        viewport: { width: 412, height: 915 },
        timezoneId: 'Africa/Kigali',
        clockErrorMs: -2 * HOUR_MS,
        launchOptions: { executablePath, env: { ...process.env, FONTCONFIG_FILE } },
      },
    },
  ],
  webServer: [serverOf(0), serverOf(1, { PLAIN_SERVER: '1' })],
})
