import { DAY_MS } from '@/core/durations'
import { readText, writeText } from '@/core/storage'
import { isNative } from '@/plugins/platform'

const IOS_HINT_KEY = 'poe.pwa.ios_hint_dismissed'
const ANDROID_HINT_KEY = 'poe.nonios_hint_dismissed_at'
const ANDROID_HINT_REST_MS = 14 * DAY_MS

/** Also finds an iPad in desktop mode, which calls itself a Macintosh. */
function isIos(): boolean {
  if (typeof navigator === 'undefined') return false
  const { userAgent, maxTouchPoints } = navigator
  return /iphone|ipad|ipod/i.test(userAgent) || (/macintosh/i.test(userAgent) && maxTouchPoints > 1)
}

function isStandalone(): boolean {
  try {
    return (
      (navigator as { standalone?: boolean }).standalone === true ||
      matchMedia('(display-mode: standalone)').matches ||
      matchMedia('(display-mode: fullscreen)').matches
    )
  } catch {
    return false
  }
}

const shouldShowIosInstallHint = (): boolean =>
  typeof window !== 'undefined' && readText(IOS_HINT_KEY) !== '1'

export const dismissIosInstallHint = (): void => void writeText(IOS_HINT_KEY, '1')

function shouldShowAndroidHint(): boolean {
  const dismissedAt = Number(readText(ANDROID_HINT_KEY))
  return !(dismissedAt > 0) || Date.now() - dismissedAt > ANDROID_HINT_REST_MS
}

export const dismissAndroidHint = (): void => void writeText(ANDROID_HINT_KEY, String(Date.now()))

/** The one hint that fits this browser, or none. */
export function installHint(): 'ios' | 'android' | null {
  if (isNative() || isStandalone()) return null
  if (isIos()) return shouldShowIosInstallHint() ? 'ios' : null
  return shouldShowAndroidHint() ? 'android' : null
}

let started = false

/** Makes the browser build start without a network. */
export function initPwa(): void {
  if (started || typeof window === 'undefined' || isNative()) return
  started = true
  // The application makes its own offer, where it has one.
  window.addEventListener('beforeinstallprompt', (event) => event.preventDefault())
  if (!import.meta.env.PROD || !('serviceWorker' in navigator) || !window.isSecureContext) return
  // The page's load event has often passed by now.
  if (document.readyState === 'complete') void startWorker()
  else window.addEventListener('load', startWorker, { once: true })
}

async function startWorker(): Promise<void> {
  try {
    const bundle = import.meta.env.LEGACY ? '?fallback' : ''
    await navigator.serviceWorker.register(`/service-worker.js${bundle}`, { scope: '/' })
    const { active } = await navigator.serviceWorker.ready
    active?.postMessage('loaded')
  } catch {
    // The application works without it, only not offline.
  }
}
