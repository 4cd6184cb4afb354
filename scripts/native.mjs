/* Makes the Android and the iOS project from the built application, and sets what its services need. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { installPackages, root, run } from './tools.mjs'

const CAPACITOR = join('node_modules', '@capacitor', 'cli', 'bin', 'capacitor')
const NODE_IT_NEEDS = 22

/** What iOS shows when the application asks. */
const REASONS = {
  NSCameraUsageDescription: 'To read passports, boarding passes and health passes.',
  NSPhotoLibraryUsageDescription: 'To read a document from a photo taken before.',
  NSPhotoLibraryAddUsageDescription: 'To keep a photo of a document.',
  NSFaceIDUsageDescription: 'To unlock the application.',
}
const reasons = Object.entries(REASONS).map(
  ([key, text]) => `\t<key>${key}</key>\n\t<string>${text}</string>\n`,
)

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))

/** In the projects as Capacitor makes them: by file, what is replaced by what. */
const SETTINGS = {
  'android/app/src/main/AndroidManifest.xml': [
    // Travellers' records don't belong into the backup of an officer's own account.
    ['android:allowBackup="true"', 'android:allowBackup="false"'],
    [
      '    </application>',
      '        <meta-data android:name="com.google.mlkit.vision.DEPENDENCIES" android:value="barcode_ui,ocr" />\n    </application>',
    ],
    ['</manifest>', '    <uses-permission android:name="android.permission.CAMERA" />\n</manifest>'],
  ],
  'android/app/build.gradle': [[/versionName ".*"/g, `versionName "${version}"`]],
  'ios/App/App/Info.plist': [['</dict>\n</plist>', `${reasons.join('')}</dict>\n</plist>`]],
  // The recognisers ask for this much.
  'ios/App/Podfile': [["platform :ios, '15.0'", "platform :ios, '15.5'"]],
  'ios/App/App.xcodeproj/project.pbxproj': [
    ['IPHONEOS_DEPLOYMENT_TARGET = 15.0;', 'IPHONEOS_DEPLOYMENT_TARGET = 15.5;'],
    [/MARKETING_VERSION = .*;/g, `MARKETING_VERSION = ${version};`],
  ],
}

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

function set(file, changes) {
  const path = join(root, file)
  const before = readFileSync(path, 'utf8')
  const after = changes.reduce((text, [from, to]) => {
    if (text.includes(to)) return text
    const changed = text.replaceAll(from, to)
    if (changed === text) stop(`${file} has nothing like ${from}, so that it could not be set to ${to}`)
    return changed
  }, before)
  if (after !== before) writeFileSync(path, after)
}

installPackages()
if (!existsSync(join(root, 'dist', 'index.html')))
  stop('There is no built application yet. Run: npm run build')
for (const [platform, ...options] of [['android'], ['ios', '--packagemanager', 'CocoaPods']]) {
  // On a Mac the first installation of the pods fails before the settings are made; the last step repeats it.
  if (!existsSync(join(root, platform))) capacitor('add', platform, ...options)
  if (!existsSync(join(root, platform))) stop(`The ${platform} project could not be made.`)
}
for (const [file, changes] of Object.entries(SETTINGS)) set(file, changes)
if (!capacitor('sync')) process.exit(1)
console.log('\nThe projects are in android/ and ios/.')
