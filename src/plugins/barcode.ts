import type { Barcode, BarcodeFormat, BarcodeScannerPlugin } from '@capacitor-mlkit/barcode-scanning'
import { messageOf } from '@/core/errors'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { isMissingHere, loadService } from './platform'

export interface BarcodeReading {
  value: string
  format: string
  valueType: string
}
export interface InstallProgress {
  state: unknown
  progress: unknown
}
type OnInstallProgress = (progress: InstallProgress) => void

const INSTALL_TIMEOUT_MS = 90_000

/** How an install ended, by the state's number or name; every other state is on the way. */
const INSTALL_OUTCOMES = new Map<unknown, boolean>([
  [4, true],
  ['COMPLETED', true],
  [5, false],
  ['FAILED', false],
  [3, false],
  ['CANCELED', false],
])

const service = makePluginSandbox({
  name: 'barcode',
  importer: () => loadService('barcodeScanner'),
  settingsKey: CAPABILITY_KEYS.BARCODE,
})

const maySeeThrough = (state: { camera?: string } | undefined) =>
  state?.camera === 'granted' || state?.camera === 'limited'

export const requestPermissions = (): Promise<boolean> =>
  service.run(
    async ({ BarcodeScanner }) =>
      maySeeThrough(await BarcodeScanner.checkPermissions()) ||
      maySeeThrough(await BarcodeScanner.requestPermissions()),
    { fallback: false },
  )

/** Missing where the scanner is part of the device's system, as on an iPhone. */
async function isModuleThere(scanner: BarcodeScannerPlugin): Promise<boolean> {
  if (typeof scanner.isGoogleBarcodeScannerModuleAvailable !== 'function') return true
  try {
    return Boolean((await scanner.isGoogleBarcodeScannerModuleAvailable()).available)
  } catch (error) {
    if (isMissingHere(error)) return true
    throw error
  }
}

/** Tells whether the install completed within the time. */
async function install(
  scanner: BarcodeScannerPlugin,
  onProgress: OnInstallProgress | undefined,
  timeoutMs: number,
): Promise<boolean> {
  let end: (isInstalled: boolean) => void = () => {}
  const outcome = new Promise<boolean>((resolve) => {
    end = resolve
  })
  const timer = setTimeout(() => end(false), timeoutMs)
  const listening = scanner.addListener('googleBarcodeScannerModuleInstallProgress', (event) => {
    try {
      onProgress?.({ state: event.state, progress: event.progress })
    } catch {
      // A caller's faulty display must not end the install.
    }
    const result = INSTALL_OUTCOMES.get(event.state)
    if (result !== undefined) end(result)
  })
  listening.then(() => scanner.installGoogleBarcodeScannerModule()).catch(() => end(false))
  const isInstalled = await outcome
  clearTimeout(timer)
  listening.then((registration) => registration.remove()).catch(() => {})
  return isInstalled
}

export const ensureModuleInstalled = (
  onProgress?: OnInstallProgress,
  timeoutMs = INSTALL_TIMEOUT_MS,
): Promise<boolean> =>
  service.run(
    async ({ BarcodeScanner }) => {
      if (await isModuleThere(BarcodeScanner)) return true
      if (typeof BarcodeScanner.addListener !== 'function') {
        void BarcodeScanner.installGoogleBarcodeScannerModule().catch(() => {})
        return false
      }
      return (await install(BarcodeScanner, onProgress, timeoutMs)) && isModuleThere(BarcodeScanner)
    },
    { fallback: true },
  )

const textOf = (barcode: Barcode): string => barcode.rawValue || barcode.displayValue || ''

const reading = (barcode: Barcode | undefined): BarcodeReading | null =>
  barcode
    ? {
        value: textOf(barcode),
        format: barcode.format || 'UNKNOWN',
        valueType: barcode.valueType || 'UNKNOWN',
      }
    : null

const only = (formats: readonly string[] | undefined) =>
  formats ? { formats: formats as BarcodeFormat[] } : {}

/** One live scan. Cancelled, refused, switched off and failed are all null. */
export const scanOnce = (
  formats?: readonly string[],
  onInstallProgress?: OnInstallProgress,
): Promise<BarcodeReading | null> =>
  service.run(
    async ({ BarcodeScanner }) => {
      if (!(await requestPermissions())) return null
      if (!(await ensureModuleInstalled(onInstallProgress))) return null
      const { barcodes } = await BarcodeScanner.scan(only(formats))
      return reading(barcodes?.[0])
    },
    { fallback: null },
  )

async function readImage(
  scanner: BarcodeScannerPlugin,
  path: string,
  formats: readonly string[] | undefined,
): Promise<Barcode[]> {
  try {
    return (await scanner.readBarcodesFromImage({ path, ...only(formats) })).barcodes ?? []
  } catch (error) {
    console.debug('[barcode] reading an image failed:', messageOf(error))
    return []
  }
}

/** The barcode with the longest text in an image file. */
export async function scanFromImage(
  path: string,
  formats?: readonly string[],
): Promise<BarcodeReading | null> {
  if (typeof path !== 'string' || path === '') return null
  return service.run(
    async ({ BarcodeScanner }) => {
      const barcodes = await readImage(BarcodeScanner, path, formats)
      const longest = barcodes.reduce<Barcode | undefined>(
        (best, next) => (best && textOf(next).length <= textOf(best).length ? best : next),
        undefined,
      )
      return reading(longest)
    },
    { fallback: null },
  )
}

export const isSupported = (): Promise<boolean> =>
  service.run(async ({ BarcodeScanner }) => Boolean((await BarcodeScanner.isSupported()).supported), {
    fallback: false,
  })

export const isAvailable = service.isAvailable
