/*
 * Runs the settings on cut-down project files held as strings, so no native project is needed. The
 * cases cover a repeated run, texts changed by hand and release numbers that must rise.
 */
import { expect, it } from 'vitest'
import { settingsFor } from './settings.mjs'

const settings = settingsFor('2.1.0')
const MANIFEST = 'android/app/src/main/AndroidManifest.xml'
const PLIST = 'ios/App/App/Info.plist'
const PROJECT = 'ios/App/App.xcodeproj/project.pbxproj'
const GRADLE = 'android/app/build.gradle'

/** The lines of a new project that matter here. */
const MADE = {
  [MANIFEST]:
    '<manifest>\n    <application\n        android:allowBackup="true">\n    </application>\n</manifest>\n',
  [PLIST]: '<plist version="1.0">\n<dict>\n</dict>\n</plist>\n',
  'ios/App/Podfile': "platform :ios, '15.0'\n",
  [GRADLE]: '        versionCode 1\n        versionName "1.0"\n',
  [PROJECT]: [
    '/* End PBXBuildFile section */',
    '/* End PBXFileReference section */',
    '\t\t\t\t504EC3131FED79650016851F /* Info.plist */,',
    '\t\t\t\t504EC3121FED79650016851F /* LaunchScreen.storyboard in Resources */,',
    '\t\t\t\tCURRENT_PROJECT_VERSION = 1;',
    '\t\t\t\tIPHONEOS_DEPLOYMENT_TARGET = 15.0;',
    '',
  ].join('\n'),
}
/**
 * A text split at a part that occurs twice gives three pieces, hence the one taken off.
 */
const count = (text, part) => text.split(part).length - 1

it.each(Object.keys(MADE))('sets %s once, however often it is asked to', (file) => {
  const once = settings[file](MADE[file])
  // Without this, a setting that matched nothing would pass the next check too, since an unchanged
  // text is trivially stable.
  expect(once).not.toBe(MADE[file])
  expect(settings[file](once)).toBe(once)
})

it('leaves a text that was changed by hand, and adds the others', () => {
  const own = '\t<key>NSCameraUsageDescription</key>\n\t<string>Own words</string>\n'
  const plist = settings[PLIST](MADE[PLIST].replace('</dict>', `${own}</dict>`))
  expect(plist).toContain('Own words')
  expect(count(plist, 'NSCameraUsageDescription')).toBe(1)
  expect(count(plist, 'NSFaceIDUsageDescription')).toBe(1)
})

it('keeps a newer system that somebody asked for', () => {
  expect(settings['ios/App/Podfile']("platform :ios, '17.0'\n")).toContain('17.0')
})

it.each([GRADLE, PROJECT])('gives each release a higher number than the one before in %s', (file) => {
  const numberIn = (text) => Number(/(?:versionCode|PROJECT_VERSION =) (\d+)/.exec(text)[1])
  // Starting from 0 lets the first release pass: 0.0.1 has the number 1, the same as the new
  // project's.
  let [text, last] = [MADE[file], 0]
  // The text is carried from release to release, as in a project that is kept. 0.12.3 gives 12003,
  // and 1.0.0-beta.1 gives 1000000 because the suffix is dropped.
  for (const version of ['0.0.1', '0.0.2', '0.1.0', '0.12.3', '1.0.0-beta.1', '1.0.1']) {
    text = settingsFor(version)[file](text)
    expect(numberIn(text)).toBeGreaterThan(last)
    last = numberIn(text)
  }
  // A higher number set by hand stays: 2.1.0 would give only 2001000.
  expect(numberIn(settings[file](text.replace(last, 3_000_000)))).toBe(3_000_000)
})
