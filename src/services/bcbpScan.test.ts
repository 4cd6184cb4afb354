// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { CAPABILITY_KEYS, setEnabled } from '@/plugins/capabilities'
import type { DeviceServices } from '@/plugins/deviceServices'
import { replacePlatform, replaceService } from '@/plugins/platform'
import { scanBoardingPass, scanBoardingPassFromImage } from './bcbpScan'

/**
 * Departs from CDG, which is why the tests expect FR as the country of origin.
 */
const PASS = 'M1DESMARAIS/LUC       EABC123 CDGFRAAC 0834 226F001A0025 100'

/**
 * Read by the mock at each call, so a test can change what the next scan finds by assigning a new
 * list.
 */
let barcodes: { rawValue: string; format: string }[] = []
/**
 * One mock serves both the camera and the image method, so a single assertion covers either way.
 */
const scan = vi.fn(async () => ({ barcodes }))
replacePlatform(() => 'android')
replaceService(
  'barcodeScanner',
  async () =>
    ({
      BarcodeScanner: {
        checkPermissions: async () => ({ camera: 'granted' }),
        isGoogleBarcodeScannerModuleAvailable: async () => ({ available: true }),
        scan,
        readBarcodesFromImage: scan,
      },
    }) as unknown as DeviceServices['barcodeScanner'],
)

beforeEach(() => {
  localStorage.clear()
  // Has to follow the clearing of the storage, which would otherwise switch the feature off again.
  setEnabled(CAPABILITY_KEYS.BCBP, true)
  scan.mockClear()
})

const ways = [
  { way: 'camera', read: () => scanBoardingPass(), nothing: 'scan-cancelled' },
  { way: 'image', read: () => scanBoardingPassFromImage('/photo.jpg'), nothing: 'no-barcode' },
]

it.each(ways)('reads a boarding pass from the $way', async ({ read, nothing }) => {
  barcodes = [{ rawValue: PASS, format: 'AZTEC' }]
  // The fake barcode carries no value type, and UNKNOWN is expected in its place.
  expect(await read()).toMatchObject({
    ok: true,
    scan: { format: 'AZTEC', valueType: 'UNKNOWN' },
    data: { pax_name: 'LUC DESMARAIS' },
    origin_country: 'FR',
  })
  // At 19 characters this text fails the parser's length check, and the raw value is handed back
  // with the reason.
  barcodes = [{ rawValue: 'https://example.org', format: 'QR_CODE' }]
  expect(await read()).toEqual({ ok: false, reason: 'too-short', raw: 'https://example.org' })
  barcodes = []
  expect(await read()).toEqual({ ok: false, reason: nothing })
})

it.each(ways)('leaves the $way alone while switched off', async ({ read }) => {
  // Wipes the switch that beforeEach has just set.
  localStorage.clear()
  expect(await read()).toEqual({ ok: false, reason: 'disabled' })
  expect(scan).not.toHaveBeenCalled()
})

it('answers with a sample pass when the page address asks for it', async () => {
  // Nothing resets the address after this test, so a camera test added below would have to remove
  // the parameter first.
  window.history.replaceState(null, '', '?tavrin-mock=1')
  expect(await scanBoardingPass()).toMatchObject({ ok: true, data: { pax_name: 'JANE DOE' } })
  expect(scan).not.toHaveBeenCalled()
})
