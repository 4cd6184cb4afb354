/* Makes the Android and the iOS project from the built application, and sets what its services need. */
import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ADDED_FILES, settingsFor } from './native/settings.mjs'
import { installPackages, root, run } from './tools.mjs'

const CAPACITOR = join('node_modules', '@capacitor', 'cli', 'bin', 'capacitor')
const NODE_IT_NEEDS = 22

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))

function stop(message) {
  console.error(message)
  process.exit(1)
}

/** Capacitor asks for a newer Node than the rest; npm brings one along where the machine's own is older. */
function capacitor(...args) {
  const isNewEnough = Number.parseInt(process.versions.node, 10) >= NODE_IT_NEEDS
  // It asks questions, and reports to its makers, unless it believes that nobody is there.
  const env = { CI: 'true' }
  return isNewEnough
    ? run(process.execPath, [CAPACITOR, ...args], env)
    : run('npx', ['--yes', '--package', `node@${NODE_IT_NEEDS}`, 'node', CAPACITOR, ...args], env)
}

/** The address that the build was made for; the phone's own page has no server behind it. */
function builtServer() {
  const facts = join(root, 'dist', 'build.json')
  return existsSync(facts) ? JSON.parse(readFileSync(facts, 'utf8')).server : ''
}

function makeSettings() {
  for (const [file, source] of Object.entries(ADDED_FILES))
    if (!existsSync(join(root, file))) copyFileSync(join(root, 'scripts', 'native', source), join(root, file))
  for (const [file, settle] of Object.entries(settingsFor(version))) {
    const path = join(root, file)
    const before = readFileSync(path, 'utf8')
    const after = settle(before)
    if (after !== before) writeFileSync(path, after)
  }
}

installPackages()
if (!existsSync(join(root, 'dist', 'index.html')))
  stop('There is no built application yet. Run: VITE_SERVER_ADDRESS=https://… npm run build')
if (!builtServer())
  stop(
    'This build knows no server, and a phone can find none by itself. Run: VITE_SERVER_ADDRESS=https://… npm run build',
  )
for (const [platform, ...options] of [['android'], ['ios', '--packagemanager', 'CocoaPods']]) {
  // On a Mac the first installation of the pods fails before the settings are made; the last step repeats it.
  if (!existsSync(join(root, platform))) capacitor('add', platform, ...options)
  if (!existsSync(join(root, platform))) stop(`The ${platform} project could not be made.`)
}
makeSettings()
if (!capacitor('sync')) process.exit(1)
console.log('\nThe projects are in android/ and ios/.')
