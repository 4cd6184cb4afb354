/*
 * Gets one passport photo through the device's camera service. A caller loads the service with
 * loadCamera, passes it to requestCameraAccess and then to takePhoto. Failures come back as short
 * reason strings instead of exceptions: from loadCamera and takePhoto a string means failure,
 * while requestCameraAccess returns null when the way is free.
 */
import { messageOf } from '@/core/errors'
import type { DeviceServices } from '@/plugins/deviceServices'
import { isNative, loadService } from '@/plugins/platform'
import { retryGuidance } from './failureHints'
import type { Photo } from './ocrSweep'

export type PhotoSource = 'camera' | 'gallery'
export type CameraService = DeviceServices['camera']

/** The service, or the reason why there is none. */
export async function loadCamera(): Promise<CameraService | string> {
  const service = await loadService('camera').catch(() => null)
  if (!service) return 'camera-import-failed'
  const { Camera, CameraResultType, CameraSource } = service
  // takePhoto reads its options from the two constant objects, so a service without them is as
  // useless as one without getPhoto.
  const isComplete = typeof Camera?.getPhoto === 'function' && CameraResultType && CameraSource
  return isComplete ? service : 'camera-not-available'
}

/** A request that is refused this fast was never shown to the officer. */
const UNSEEN_REQUEST_MS = 150

/** Null when the camera may be used, else the reason why not. */
export async function requestCameraAccess({ Camera }: CameraService): Promise<string | null> {
  // A browser takes the photo through a file input, which asks by itself.
  if (!isNative()) return null
  const isGranted = (state: string) => state === 'granted' || state === 'limited'
  try {
    const { camera: state } = await Camera.checkPermissions()
    if (isGranted(state)) return null
    const requestedAt = Date.now()
    const { camera: answer } = await Camera.requestPermissions({ permissions: ['camera'] })
    if (isGranted(answer)) return null
    // Both signs are needed. Denied beforehand and refused again after 40 ms gives
    // 'permission-permanent'; refused after 900 ms, the request was probably seen, and the answer
    // is 'permission-denied'.
    const wasUnseen = Date.now() - requestedAt <= UNSEEN_REQUEST_MS
    return state === 'denied' && wasUnseen ? 'permission-permanent' : 'permission-denied'
  } catch {
    return 'permission-denied'
  }
}

function promptHeader(source: PhotoSource, lastReason: string | null): string {
  // Tested first, so a retry from the gallery shows no advice on shooting.
  if (source === 'gallery') return 'Pick the passport photo'
  if (!lastReason) return 'Photograph the passport data page'
  return lastReason === 'ocr-dark'
    ? 'Enable flash, then photograph the data page — last photo was too dark'
    : `Try again — ${retryGuidance(lastReason)}`
}

function failureOf(error: unknown): string {
  const message = messageOf(error)
  // Goes before the permission test, so a message that mentions both cancelling and permission
  // counts as cancelled.
  if (/cancel/i.test(message)) return 'photo-cancelled'
  return /denied|permission/i.test(message) ? 'permission-denied' : 'photo-failed'
}

/**
 * Bare base64 needs the prefix to serve as an image source: 'abc' becomes
 * 'data:image/jpeg;base64,abc'.
 */
const asDataUrl = (data: string) => (data.startsWith('data:') ? data : `data:image/jpeg;base64,${data}`)

/** One photo, or the reason why there is none. `lastReason` is what was wrong with the one before. */
export async function takePhoto(
  { Camera, CameraResultType, CameraSource }: CameraService,
  source: PhotoSource,
  lastReason: string | null,
): Promise<Photo | string> {
  const needsFlash = source === 'camera' && lastReason === 'ocr-dark'
  try {
    // A retry asks for higher quality at a smaller width, 95 at 2000 instead of 90 at 2400.
    const photo = await Camera.getPhoto({
      quality: lastReason ? 95 : 90,
      width: lastReason ? 2000 : 2400,
      allowEditing: false,
      resultType: CameraResultType.DataUrl,
      source: source === 'gallery' ? CameraSource.Photos : CameraSource.Camera,
      correctOrientation: true,
      saveToGallery: false,
      webUseInput: true,
      promptLabelHeader: promptHeader(source, lastReason),
      promptLabelPicture: needsFlash ? 'Take photo (enable flash first)' : 'Take photo',
      promptLabelPhoto: 'Library',
    })
    // The recogniser gets a file path where there is one, while the copies are drawn from the
    // inline data. Each stands in for the other when missing, so 'no-photo-path' means that all
    // four fields were empty.
    const file = photo.path || photo.webPath
    const data = photo.dataUrl || photo.base64String
    const image = data ? asDataUrl(data) : photo.webPath || photo.path
    return image ? { path: file || image, image } : 'no-photo-path'
  } catch (error) {
    return failureOf(error)
  }
}
