import { t, tWith } from '@/i18n/displayLanguage'
import { scanOnce } from '@/plugins/barcode'
import { biometricAvailable, hasPin } from '@/plugins/biometric'
import { hapticCritical } from '@/plugins/haptics'
import * as keepAwake from '@/plugins/keepAwake'
import { schedule } from '@/plugins/localNotifications'
import { getStatus } from '@/plugins/network'
import { sharePdf } from '@/plugins/share'
import type { CapabilityId } from './capabilityCards'

const AWAKE_MS = 5000
const LONGEST_VALUE = 60
/** Always the same, so that a second demonstration replaces the first. */
const REMINDER = { id: 99_901, inMs: 10_500 }

interface Demonstration {
  label: string
  /** Uses the device for real, and says what came of it. */
  run: () => Promise<string>
}

export const DEMONSTRATIONS: Readonly<Partial<Record<CapabilityId, Demonstration>>> = {
  haptics: {
    label: 'Buzz critical',
    async run() {
      hapticCritical()
      return t('Fired CRITICAL pattern.')
    },
  },
  network: {
    label: 'Check now',
    async run() {
      const { connected, connectionType } = await getStatus()
      return tWith('Connected: {connected} · Type: {type}', {
        connected: String(connected),
        type: connectionType || 'n/a',
      })
    },
  },
  keepawake: {
    label: 'Activate 5 s',
    async run() {
      const isHeld = await keepAwake.activate(AWAKE_MS)
      setTimeout(() => void keepAwake.deactivate(), AWAKE_MS)
      return t(isHeld ? 'Active for 5 s (watch the screen).' : 'Plugin not available on this device.')
    },
  },
  barcode: {
    label: 'Scan a code',
    async run() {
      const reading = await scanOnce()
      if (!reading) return t('Nothing scanned (cancelled or unsupported).')
      const value = reading.value.slice(0, LONGEST_VALUE)
      return tWith('Scanned ({format}): {value}', { format: reading.format, value })
    },
  },
  localnotifs: {
    label: 'Fire in 10 s',
    async run() {
      const isScheduled = await schedule(
        REMINDER.id,
        'DIZ Idavirodu',
        'Demo reminder — everything is wired.',
        Date.now() + REMINDER.inMs,
      )
      return t(
        isScheduled
          ? 'Scheduled — stays in background.'
          : 'Not scheduled (permission denied or not supported).',
      )
    },
  },
  pdfshare: {
    label: 'Share a test PDF',
    async run() {
      const content = `DIZ Idavirodu test PDF — ${new Date().toISOString()}`
      const result = await sharePdf(new Blob([content], { type: 'application/pdf' }), {
        filename: 'poe-test.pdf',
        title: 'DIZ Idavirodu Test',
        dialogTitle: 'Share test',
      })
      return result.shared
        ? tWith('Shared via {target}', { target: result.target })
        : tWith('Failed: {reason}', { reason: result.reason || 'unknown' })
    },
  },
  applock: {
    label: 'Check status',
    async run() {
      const { available } = await biometricAvailable()
      return `${t(available ? 'Biometric available' : 'Biometric unavailable')} · ${t(hasPin() ? 'PIN set' : 'no PIN')}`
    },
  },
}
