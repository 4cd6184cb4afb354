import { messageOf } from '@/core/errors'
import { CAPABILITY_KEYS, getValue, setEnabled } from '@/plugins/capabilities'
import { runTour, type TourStep } from './tourBus'

const WELCOME_TOUR_VERSION = '2026.04.24-wave1'

export const WELCOME_TOUR: readonly Partial<TourStep>[] = Object.freeze([
  {
    elementId: 'tour-anchor-caps-help',
    selector: 'ion-menu [aria-label*="Capabilities"]',
    title: 'New features unlocked',
    body: 'This device now supports haptics, offline-tolerant network detection, keep-awake, voice dictation, QR scanning, PDF share, reminders, app-lock and a staff directory. Let us walk you through each one.',
    icon: 'sparkles',
    ctaLabel: 'Show me',
  },
  {
    elementId: 'tour-anchor-settings',
    title: 'Toggle any feature',
    body: "Every new capability can be switched on or off in App Settings → Capabilities. Turn off anything you don't need — the rest of the app keeps working.",
    icon: 'settings',
    ctaLabel: 'Next',
  },
  {
    elementId: 'tour-anchor-directory',
    title: 'Staff Directory',
    body: 'Tap any phone number to dial a district or PHEOC officer directly — no more copy-pasting from email.',
    icon: 'call',
    ctaLabel: 'Next',
  },
  {
    elementId: 'tour-anchor-applock',
    title: 'Protect this device',
    body: 'Enable the app-lock to gate sensitive PII behind a biometric or 6-digit PIN — recommended for shared devices.',
    icon: 'lock',
    ctaLabel: 'Next',
  },
  {
    elementId: 'tour-anchor-caps-help',
    title: 'Dedicated Help view',
    body: 'Anything you forget — how to use voice input, how PDF sharing works, how to reset your PIN — lives in Capabilities & Help. You can replay this tour anytime from there.',
    icon: 'information-circle',
    ctaLabel: 'Got it',
  },
])

const SETTLING_MS = 1200
let waiting: ReturnType<typeof setTimeout> | undefined

/** Starts the tour once for each of its versions; tells whether it will start. */
export function maybeRunWelcomeTour(): boolean {
  try {
    if (getValue(CAPABILITY_KEYS.TOUR_SEEN) === WELCOME_TOUR_VERSION) return false
    clearTimeout(waiting)
    waiting = setTimeout(() => {
      runTour(WELCOME_TOUR)
      setEnabled(CAPABILITY_KEYS.TOUR_SEEN, WELCOME_TOUR_VERSION)
    }, SETTLING_MS)
    return true
  } catch (error) {
    console.debug('[tour] welcome check failed:', messageOf(error))
    return false
  }
}

/** Runs the tour now; the next check starts it once more. */
export function replayWelcomeTour(): void {
  try {
    setEnabled(CAPABILITY_KEYS.TOUR_SEEN, '')
  } catch {
    // the tour runs all the same
  }
  runTour(WELCOME_TOUR)
}
