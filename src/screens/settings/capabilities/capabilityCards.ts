import { CAPABILITY_KEYS, type SwitchKey } from '@/plugins/capabilities'
import type { IconName } from '@/ui/icons'
import type { TourStep } from '@/ui/tour/tourBus'

export type CapabilityId =
  'haptics' | 'network' | 'keepawake' | 'barcode' | 'localnotifs' | 'pdfshare' | 'applock' | 'directory'

export interface CapabilityCard {
  title: string
  description: string
  icon: IconName
  key: SwitchKey
  /** What the notice of its switch calls it. */
  name: string
  steps: readonly string[]
  troubles: readonly (readonly [question: string, answer: string])[]
  /** Shown in the application itself. */
  tour?: readonly Partial<TourStep>[]
  /** What the welcome tour points at. */
  anchor?: string
}

const K = CAPABILITY_KEYS

export const CAPABILITY_CARDS: Readonly<Record<CapabilityId, CapabilityCard>> = {
  haptics: {
    title: 'Haptic feedback',
    description:
      'Subtle vibration on critical alerts and validation errors so you know something needs attention without looking.',
    icon: 'phone',
    key: K.HAPTICS,
    name: 'Haptics',
    steps: [
      'Fires when a secondary screening classifies as CRITICAL or HIGH risk.',
      'Fires when a primary screening form fails validation.',
      'Turn it off here if you find it distracting.',
    ],
    troubles: [['Nothing vibrates', 'Some devices disable vibration in silent / DND mode.']],
  },
  network: {
    title: 'Accurate connectivity',
    description:
      'Uses a native connectivity probe (instead of the unreliable browser flag) so the app knows when to queue vs sync.',
    icon: 'globe',
    key: K.NETWORK,
    name: 'Network monitor',
    steps: [
      'Runs in the background — nothing to configure.',
      'The header pill updates automatically.',
      'Sync Queue resumes when real connectivity returns.',
    ],
    troubles: [
      [
        'Pill says offline on wifi',
        'You may be on a captive-portal network — open the browser and accept the T&Cs.',
      ],
    ],
  },
  keepawake: {
    title: 'Keep awake during screening',
    description: "Prevents the screen from locking while you're in a long secondary-screening interview.",
    icon: 'eye',
    key: K.KEEPAWAKE,
    name: 'Keep awake',
    steps: [
      'Activates automatically when you open a Secondary Screening case.',
      'Releases when you leave the view, or after 30 minutes max.',
    ],
    troubles: [
      ['Screen still locks', 'Your device may force-sleep when battery is very low — charge above 20%.'],
    ],
  },
  barcode: {
    title: 'Barcode / QR scan',
    description:
      'Scan a health-declaration QR, a yellow-fever card code, or a passport barcode to auto-fill identity fields.',
    icon: 'qr-code',
    key: K.BARCODE,
    name: 'Barcode/QR scan',
    steps: [
      'Tap the scan icon in a Primary or Secondary Screening form.',
      'Hold the code within the frame.',
      'The value fills in automatically; verify before submitting.',
    ],
    troubles: [
      [
        'Scanner stays blank',
        "Grant camera permission; the first scan downloads Google's on-device model (~20 MB).",
      ],
    ],
  },
  localnotifs: {
    title: 'Follow-up reminders',
    description: 'Reminds you about due follow-ups on this device — no server required.',
    icon: 'bell',
    key: K.LOCAL_NOTIFS,
    name: 'Local reminders',
    steps: [
      'Grant notification permission once.',
      'When a follow-up is scheduled, a reminder fires at the due time.',
      'Tap the notification to jump to the case.',
    ],
    troubles: [
      [
        'No notification fired',
        'Enable notifications for this app in Android Settings → Apps → DIZ Idavirodu.',
      ],
    ],
  },
  pdfshare: {
    title: 'PDF share',
    description: 'Export a clinical report PDF and share via WhatsApp, email, or any compatible app.',
    icon: 'share',
    key: K.PDF_SHARE,
    name: 'PDF share',
    steps: [
      'Open an Alert or Clinical Report.',
      'Tap the share icon — the OS chooser lets you send to any app.',
    ],
    troubles: [
      [
        'Nothing happens',
        'On web, this falls back to a file download; on device, ensure at least one receiving app is installed.',
      ],
    ],
  },
  applock: {
    title: 'App lock + PIN / biometric',
    description: 'Protect PII on a shared device. Unlock by fingerprint or face, or with your 6-digit PIN.',
    icon: 'lock',
    key: K.APP_LOCK,
    name: 'App lock',
    steps: [
      'Toggle the switch to enable.',
      'Set a 6-digit PIN. Enrol biometrics if prompted.',
      'The lock appears at launch and after 5 minutes idle in background.',
    ],
    troubles: [
      [
        'Forgot PIN',
        'Tap "Forgot PIN" on the lock screen — you\'ll be signed out and can re-enrol after re-login.',
      ],
      ['No biometric option', 'Your device has no fingerprint / face unlock — PIN still works.'],
    ],
    anchor: 'tour-anchor-applock',
  },
  directory: {
    title: 'Staff directory',
    description: 'Tap to dial or email any district, PHEOC or POE officer — no copy-pasting from email.',
    icon: 'call',
    key: K.DIRECTORY,
    name: 'Directory',
    steps: [
      'Open Directory from the side menu.',
      'Filter by role or search.',
      'Tap the phone icon — your dialler opens pre-filled; confirm before calling.',
    ],
    troubles: [
      [
        'Tablet — tap opens empty dialler',
        'Tablets without a SIM fall back to copy-number; paste into an app that can dial.',
      ],
    ],
    tour: [
      {
        elementId: 'tour-anchor-directory-menu',
        title: 'Open Directory',
        body: 'From here you can reach anyone in your scope.',
        icon: 'call',
        ctaLabel: 'Got it',
      },
    ],
  },
}

export const CAPABILITY_GROUPS: readonly { title: string; cards: readonly CapabilityId[] }[] = [
  { title: 'Security', cards: ['haptics', 'applock'] },
  { title: 'Capture assists', cards: ['keepawake', 'barcode'] },
  { title: 'Communication', cards: ['localnotifs', 'pdfshare', 'directory'] },
  { title: 'Connectivity', cards: ['network'] },
]
