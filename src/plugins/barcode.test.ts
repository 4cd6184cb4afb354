// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

/** A scanner whose module is installed on demand, ending in the given state; none: it never ends. */
function fakeScanner(endsIn?: number | string) {
  const listeners = new Set<(event: object) => void>()
  let available = false
  return {
    listeners,
    checkPermissions: async () => ({ camera: 'prompt' }),
    requestPermissions: async () => ({ camera: 'limited' }),
    isGoogleBarcodeScannerModuleAvailable: async () => ({ available }),
    installGoogleBarcodeScannerModule: async () => {
      const tell = (event: object) => listeners.forEach((listener) => listener(event))
      tell({ state: 2, progress: 40 })
      if (endsIn === undefined) return
      available = endsIn === 4 || endsIn === 'COMPLETED'
      tell({ state: endsIn })
    },
    addListener: async (_: string, listener: (event: object) => void) => {
      listeners.add(listener)
      return { remove: async () => void listeners.delete(listener) }
    },
    scan: async () => ({ barcodes: [{ displayValue: 'M1DOE', format: 'PDF_417' }] }),
    readBarcodesFromImage: async (): Promise<{ barcodes: object[] }> => ({ barcodes: [] }),
  }
}

async function load(scanner: object, platform = 'android') {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  replacePlatform(() => platform)
  replaceService('barcodeScanner', async () => ({ BarcodeScanner: scanner as never }))
  return import('./barcode')
}

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
})

it.each([
  [4, { value: 'M1DOE', format: 'PDF_417', valueType: 'UNKNOWN' }],
  ['COMPLETED', { value: 'M1DOE', format: 'PDF_417', valueType: 'UNKNOWN' }],
  ['FAILED', null],
  [3, null],
])('installs the scanner module before a scan; ended in %j', async (endsIn, result) => {
  const scanner = fakeScanner(endsIn)
  const { scanOnce } = await load(scanner)
  const progress = vi.fn(() => {
    throw new Error('faulty display')
  })
  expect(await scanOnce(['PDF_417'], progress)).toEqual(result)
  expect(progress).toHaveBeenCalledWith({ state: 2, progress: 40 })
  await vi.waitFor(() => expect(scanner.listeners.size).toBe(0))
})

it('gives up on an install that reports no end', async () => {
  vi.useFakeTimers()
  const { ensureModuleInstalled } = await load(fakeScanner())
  const answer = ensureModuleInstalled()
  await vi.advanceTimersByTimeAsync(90_000)
  expect(await answer).toBe(false)
})

it('needs no separate module where the system reads codes itself', async () => {
  const missing = () => Promise.reject(Object.assign(new Error('not here'), { code: 'UNIMPLEMENTED' }))
  const { scanOnce } = await load({ ...fakeScanner(), isGoogleBarcodeScannerModuleAvailable: missing }, 'ios')
  expect((await scanOnce())?.value).toBe('M1DOE')
})

it('keeps the longest barcode of an image, the first of equals', async () => {
  const barcodes = [{ rawValue: 'short' }, { rawValue: 'first long' }, { displayValue: 'other long' }]
  const { scanFromImage } = await load({
    ...fakeScanner(),
    readBarcodesFromImage: async () => ({ barcodes }),
  })
  expect((await scanFromImage('/photo.jpg'))?.value).toBe('first long')
  expect(await scanFromImage('')).toBeNull()
})

it('answers neutrally in a browser', async () => {
  const barcode = await load(fakeScanner(4), 'web')
  expect([await barcode.scanOnce(), await barcode.requestPermissions()]).toEqual([null, false])
  expect([await barcode.isSupported(), await barcode.ensureModuleInstalled()]).toEqual([false, true])
})
