import { spawnSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))
const inRoot = (...parts) => join(root, ...parts)

/** Runs a command to its end with its output shown; false when it failed. */
export function run(command, args, env = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } })
  if (result.error) console.error(`${command}: ${result.error.message}`)
  return result.status === 0
}

/** A tool of this project's own packages. */
export const tool = (name) => inRoot('node_modules', '.bin', name)

const changedAt = (path) => (existsSync(path) ? statSync(path).mtimeMs : 0)

/** Installs the packages when they are missing or older than the lock file. */
export function installPackages() {
  if (changedAt(inRoot('node_modules', '.package-lock.json')) >= changedAt(inRoot('package-lock.json')))
    return
  console.log('Installing packages …')
  if (!run('npm', ['ci', '--no-fund', '--no-audit', '--loglevel=error'])) process.exit(1)
}

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

function findBrowser() {
  const { CHROMIUM_PATH, PATH = '' } = process.env
  if (CHROMIUM_PATH) return existsSync(CHROMIUM_PATH) ? CHROMIUM_PATH : null
  const candidates = PATH.split(delimiter).flatMap((folder) => BROWSERS.map((name) => join(folder, name)))
  return candidates.find((path) => existsSync(path)) ?? null
}

/** The browser for the journeys; installed from Debian's packages where this user may do so. */
export function requireBrowser() {
  const found = findBrowser()
  if (found) return found
  if (!process.env.CHROMIUM_PATH && existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
    console.log('Installing Chromium …')
    const quiet = { DEBIAN_FRONTEND: 'noninteractive' }
    if (run('apt-get', ['update', '-qq'], quiet))
      run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium'], quiet)
    const installed = findBrowser()
    if (installed) return installed
  }
  console.error(
    'The browser journeys need Chromium. Install it (on Debian: apt-get install chromium), ' +
      'or set CHROMIUM_PATH to the program of a Chromium or Chrome that you have.',
  )
  process.exit(1)
}
