import { CAPABILITY_KEYS, type SwitchKey } from '@/plugins/capabilities'

export interface QuickToggle {
  key: SwitchKey
  icon: string
  title: string
  hint: string
}

const K = CAPABILITY_KEYS

export const QUICK_TOGGLES: readonly QuickToggle[] = [
  {
    key: K.NETWORK,
    icon: '📶',
    title: 'Accurate connectivity',
    hint: 'Native network probe replaces the unreliable browser flag',
  },
  {
    key: K.KEEPAWAKE,
    icon: '☀',
    title: 'Keep awake during screening',
    hint: 'Screen stays on for long secondary interviews',
  },
  {
    key: K.BARCODE,
    icon: '📷',
    title: 'Barcode / QR scan',
    hint: 'On-device scanning — no internet required',
  },
  {
    key: K.LOCAL_NOTIFS,
    icon: '🔔',
    title: 'Follow-up reminders',
    hint: 'Schedule on-device reminders for RTSL follow-ups',
  },
  {
    key: K.PDF_SHARE,
    icon: '📤',
    title: 'PDF share',
    hint: 'Share clinical reports via system chooser',
  },
  {
    key: K.DIRECTORY,
    icon: '📞',
    title: 'Staff directory',
    hint: 'Tap-to-dial contacts sidebar entry',
  },
  {
    key: K.APP_LOCK,
    icon: '🔒',
    title: 'App lock (biometric + PIN)',
    hint: 'Gate the app on launch and after idle',
  },
]
