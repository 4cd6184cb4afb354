/*
 * What the application needs of the native projects. Each setting is made where it is missing: a second run
 * changes nothing, and neither does it take back what was changed by hand.
 */

/** What iOS shows when the application asks. */
const REASONS = {
  NSCameraUsageDescription: 'To read passports, boarding passes and health passes.',
  NSPhotoLibraryUsageDescription: 'To read a document from a photo taken before.',
  NSPhotoLibraryAddUsageDescription: 'To keep a photo of a document.',
  NSFaceIDUsageDescription: 'To unlock the application.',
}

/** Adds a piece before the last `end`, unless the text has `name` already. */
function withPiece(text, name, piece, end) {
  if (text.includes(name)) return text
  const at = text.lastIndexOf(end)
  if (at < 0) throw new Error(`There is no ${end} before which ${name} could stand`)
  return text.slice(0, at) + piece + text.slice(at)
}

const infoPlist = (text) =>
  Object.entries(REASONS).reduce(
    (plist, [key, reason]) =>
      withPiece(
        plist,
        `<key>${key}</key>`,
        `\t<key>${key}</key>\n\t<string>${reason}</string>\n`,
        '</dict>\n</plist>',
      ),
    text,
  )

function manifest(text) {
  const rules = 'android:dataExtractionRules'
  // Travellers' records don't belong into the backup of an officer's own account.
  let done = text.replace('android:allowBackup="true"', 'android:allowBackup="false"')
  if (!done.includes(rules))
    done = done.replace(/<application\b/, `$&\n        ${rules}="@xml/data_extraction_rules"`)
  const recognisers = 'com.google.mlkit.vision.DEPENDENCIES'
  const metaData = `        <meta-data android:name="${recognisers}" android:value="barcode_ui,ocr" />\n`
  done = withPiece(done, recognisers, metaData, '    </application>')
  const camera = 'android.permission.CAMERA'
  done = withPiece(done, camera, `    <uses-permission android:name="${camera}" />\n`, '</manifest>')
  // Whoever may use a camera needs one, unless told otherwise, and stores hide the application from the rest.
  return ['camera', 'camera.autofocus'].reduce((text, feature) => {
    const name = `"android.hardware.${feature}"`
    const piece = `    <uses-feature android:name=${name} android:required="false" />\n`
    return withPiece(text, name, piece, '</manifest>')
  }, done)
}

/** The recognisers ask for this much. */
const OLDEST_IOS = '15.5'
const atLeast = (version) => (Number(version) < Number(OLDEST_IOS) ? OLDEST_IOS : version)

const podfile = (text) =>
  text.replace(/(platform :ios, ')([\d.]+)/, (_, start, version) => start + atLeast(version))

/** The numbers under which Xcode's project knows the privacy manifest: as a file, and as part of the application. */
const PRIVACY_FILE = 'D12A0001C0DE4F0000000001 /* PrivacyInfo.xcprivacy */'
const PRIVACY_RESOURCE = 'D12A0001C0DE4F0000000002 /* PrivacyInfo.xcprivacy in Resources */'

function withPrivacyInfo(project) {
  if (project.includes('PrivacyInfo.xcprivacy')) return project
  const added = [
    [
      '/* End PBXBuildFile section */',
      `\t\t${PRIVACY_RESOURCE} = {isa = PBXBuildFile; fileRef = ${PRIVACY_FILE}; };\n`,
    ],
    [
      '/* End PBXFileReference section */',
      `\t\t${PRIVACY_FILE} = {isa = PBXFileReference; lastKnownFileType = text.xml; path = PrivacyInfo.xcprivacy; sourceTree = "<group>"; };\n`,
    ],
  ].reduce((text, [end, line]) => withPiece(text, line, line, end), project)
  // Beside Info.plist in its group, beside the start screen among the resources.
  const beside = [
    [/^(\t+)\S+ \/\* Info\.plist \*\/,\n/m, PRIVACY_FILE],
    [/^(\t+)\S+ \/\* LaunchScreen\.storyboard in Resources \*\/,\n/m, PRIVACY_RESOURCE],
  ]
  return beside.reduce((text, [neighbour, entry]) => {
    if (!neighbour.test(text)) throw new Error(`There is no place for ${entry}`)
    return text.replace(neighbour, (line, indent) => `${line}${indent}${entry},\n`)
  }, added)
}

/** Stores and phones tell two releases apart by a number, which may only rise: 2.1.3 has 2001003. */
function numberOf(version) {
  const [major, minor, patch] = version.split('.').map((part) => Number.parseInt(part, 10))
  return (major * 1000 + minor) * 1000 + patch
}
const withNumber = (text, version, place) =>
  text.replace(place, (_, start, number) => start + Math.max(number, numberOf(version)))

/** The projects' files, each with what has to hold in it. */
export const settingsFor = (version) => ({
  'android/app/src/main/AndroidManifest.xml': manifest,
  'android/app/build.gradle': (text) =>
    withNumber(text, version, /(versionCode )(\d+)/g).replace(
      /versionName ".*"/g,
      `versionName "${version}"`,
    ),
  'ios/App/App/Info.plist': infoPlist,
  'ios/App/Podfile': podfile,
  'ios/App/App.xcodeproj/project.pbxproj': (text) =>
    withNumber(withPrivacyInfo(text), version, /(CURRENT_PROJECT_VERSION = )(\d+)(?=;)/g)
      .replace(/(IPHONEOS_DEPLOYMENT_TARGET = )([\d.]+)/g, (_, start, target) => start + atLeast(target))
      .replace(/MARKETING_VERSION = .*;/g, `MARKETING_VERSION = ${version};`),
})

/** Files that the projects lack, by the one in this folder that each is a copy of. */
export const ADDED_FILES = {
  'android/app/src/main/res/xml/data_extraction_rules.xml': 'data-extraction-rules.xml',
  'android/app/src/main/res/drawable/ic_stat_icon_config_sample.xml': 'notice-icon.xml',
  'ios/App/App/PrivacyInfo.xcprivacy': 'PrivacyInfo.xcprivacy',
}
