/*
 * Obtains a barcode from the camera or from a photo and turns it into a parsed boarding pass with
 * its country of origin. Both ways check the feature switch first, so nothing is scanned while it
 * is off, and both hand a barcode with text to the same reader. Failures come back as a reason: an
 * empty result is named differently for each way, and an error thrown while a photo is read
 * becomes scan-failed.
 */
import { messageOf } from '@/core/errors'
import { scanFromImage, scanOnce, type BarcodeReading, type InstallProgress } from '@/plugins/barcode'
import { CAPABILITY_KEYS, isTavrinFeatureOn } from '@/plugins/capabilities'
import { iataToCountry, parseBCBP, type ParsedBoardingPass } from './bcbp'
import { isScanMocked } from './scanMock'

export type BoardingPassScan =
  | (ParsedBoardingPass & {
      scan: { format: string; valueType: string }
      origin_country: string | null
    })
  | { ok: false; reason: string; raw?: string }

const FORMATS = ['PDF_417', 'AZTEC', 'QR_CODE']
const SAMPLE: BarcodeReading = {
  value: 'M1DOE/JANE MS         EABC123 NBOJNBKQ 0760 100Y012A0031 100',
  format: 'PDF_417',
  valueType: 'TEXT',
}

/**
 * A function rather than a constant, so the switch is looked up again at each scan.
 */
const isOff = () => !isTavrinFeatureOn(CAPABILITY_KEYS.BCBP)

function readBarcode({ value, format, valueType }: BarcodeReading): BoardingPassScan {
  const pass = parseBCBP(value)
  // Keeps the scanned text beside the parser's reason, so a caller can still use a barcode that is
  // no boarding pass.
  if (!pass.ok) return { ...pass, raw: value }
  // Origin means the departure of the first leg, also on a pass with several; null when the
  // airport is not in the table.
  return { ...pass, scan: { format, valueType }, origin_country: iataToCountry(pass.legs[0]?.from_iata) }
}

/** Reads a boarding pass with the camera. */
export async function scanBoardingPass({
  onInstallProgress,
}: { onInstallProgress?: (progress: InstallProgress) => void } = {}): Promise<BoardingPassScan> {
  if (isOff()) return { ok: false, reason: 'disabled' }
  // The sample replaces only the scan and still goes through the parser.
  const barcode = isScanMocked() ? SAMPLE : await scanOnce(FORMATS, onInstallProgress)
  return barcode?.value ? readBarcode(barcode) : { ok: false, reason: 'scan-cancelled' }
}

/** Reads a boarding pass on a photo. */
export async function scanBoardingPassFromImage(path: unknown): Promise<BoardingPassScan> {
  if (isOff()) return { ok: false, reason: 'disabled' }
  if (typeof path !== 'string' || !path) return { ok: false, reason: 'missing-path' }
  try {
    const barcode = await scanFromImage(path, FORMATS)
    return barcode?.value ? readBarcode(barcode) : { ok: false, reason: 'no-barcode' }
  } catch (error) {
    console.warn('[bcbp] scanFromImage threw:', messageOf(error))
    return { ok: false, reason: 'scan-failed' }
  }
}
