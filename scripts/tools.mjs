import { spawn, spawnSync } from 'node:child_process'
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

/** The same beside other work. */
export const runBeside = (command, args) =>
  new Promise((resolve) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit' })
    child.on('error', ({ message }) => console.error(`${command}: ${message}`))
    child.on('close', (code) => resolve(code === 0))
  })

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

/** The small one starts and draws faster; no journey needs more. */
const SMALL_BROWSER = 'chromium-headless-shell'
const BROWSERS = [SMALL_BROWSER, 'chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

function findProgram(names) {
  const { PATH = '' } = process.env
  const candidates = PATH.split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)))
  return candidates.find((path) => existsSync(path)) ?? null
}

/** Debian's packages, where this user may install them. */
function installFromDebian(names) {
  if (!names.length || !existsSync('/usr/bin/apt-get') || process.getuid?.() !== 0) return
  console.log(`Installing ${names.join(', ')} …`)
  const quiet = { DEBIAN_FRONTEND: 'noninteractive' }
  if (run('apt-get', ['update', '-qq'], quiet))
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], quiet)
}

/** The browser for the journeys, with the font that phones have: it decides where lines break. */
export function requireBrowser() {
  const { CHROMIUM_PATH } = process.env
  if (!CHROMIUM_PATH)
    installFromDebian([
      ...(findProgram([SMALL_BROWSER]) ? [] : [SMALL_BROWSER]),
      ...(existsSync('/usr/share/fonts/truetype/roboto') ? [] : ['fonts-roboto']),
    ])
  const found = CHROMIUM_PATH || findProgram(BROWSERS)
  if (found && existsSync(found)) return found
  console.error(
    'The browser journeys need Chromium. Install it (on Debian: apt-get install chromium), ' +
      'or set CHROMIUM_PATH to the program of a Chromium or Chrome that you have.',
  )
  process.exit(1)
}
