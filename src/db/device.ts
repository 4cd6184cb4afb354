import { APP_CONFIG } from '@/core/appConfig'
import { readText, writeText } from '@/core/storage'

let unsavedId: string | null = null

/** Made once and kept. Where storage is full or blocked it lasts for the page, and the work goes on. */
export function getDeviceId(): string {
  const stored = readText(APP_CONFIG.DEVICE_ID_KEY)
  if (stored) return stored
  if (!unsavedId) {
    const random = Math.random().toString(36).slice(2, 8)
    unsavedId = `Halvren-${Date.now().toString(36).toUpperCase()}-${random.toUpperCase()}`
  }
  const id = unsavedId
  if (writeText(APP_CONFIG.DEVICE_ID_KEY, id)) unsavedId = null
  return id
}

/** For the records; whether the native shell is there is another question. */
export function detectPlatform(): 'ANDROID' | 'IOS' | 'WEB' {
  const agent = globalThis.navigator?.userAgent ?? ''
  if (/android/i.test(agent)) return 'ANDROID'
  return /iPad|iPhone|iPod/.test(agent) ? 'IOS' : 'WEB'
}
