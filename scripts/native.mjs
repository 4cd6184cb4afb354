/* Makes the Android and the iOS project from the built application, and sets what its services need. */
import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { drawIcons } from './native/icon.mjs'
import { obstacleTo } from './native/obstacle.mjs'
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
const facts = join(root, 'dist', 'build.json')
const obstacle = obstacleTo(existsSync(facts) ? JSON.parse(readFileSync(facts, 'utf8')) : null)
if (obstacle) stop(obstacle)
for (const [platform, ...options] of [['android'], ['ios', '--packagemanager', 'CocoaPods']]) {
  const project = join(root, platform)
  if (existsSync(project)) continue
  // On a Mac the first installation of the pods fails before the settings are made; the last step repeats it.
  capacitor('add', platform, ...options)
  if (!existsSync(project)) stop(`The ${platform} project could not be made.`)
  drawIcons(project)
}
makeSettings()
if (!capacitor('sync')) process.exit(1)
console.log('\nThe projects are in android/ and ios/.')
