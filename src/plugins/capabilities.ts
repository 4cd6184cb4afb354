import { messageOf } from '@/core/errors'
import { emitPageEvent } from '@/core/pageEvents'
import { readText, writeText } from '@/core/storage'

/** Every switch and setting of the device features, by its place in local storage. */
export const CAPABILITY_KEYS = Object.freeze({
  NETWORK: 'cap.network_plugin.enabled',
  KEEPAWAKE: 'cap.keepawake.enabled',
  VOICE: 'cap.voice.enabled',
  BARCODE: 'cap.barcode.enabled',
  LOCAL_NOTIFS: 'cap.local_notifications.enabled',
  PDF_SHARE: 'cap.pdf_share.enabled',
  APP_LOCK: 'cap.applock.enabled',
  APP_LOCK_MIN: 'cap.autolock.minutes',
  DIRECTORY: 'cap.directory.enabled',
  TOUR_SEEN: 'cap.tour.seen_version',
  HAPTICS: 'haptics.enabled',
  TAVRIN_MASTER: 'cap.tavrin.master.enabled',
  TAVRIN_FROZEN: 'cap.tavrin.downloads.frozen',
  MRZ: 'cap.mrz.enabled',
  NFC_PASSPORT: 'cap.nfc_passport.enabled',
  BCBP: 'cap.bcbp.enabled',
  DOC_SCANNER: 'cap.doc_scanner.enabled',
  UNIFIED_SCAN: 'cap.unified_scan.enabled',
  VOICE_WIZARD: 'cap.voice_wizard.enabled',
  BLE_THERMOMETER: 'cap.ble_thermometer.enabled',
  SHORTCUTS: 'cap.shortcuts.enabled',
  FACE_MATCH: 'cap.face_match.enabled',
  TRANSLATE: 'cap.translate.enabled',
  ENTITY_EXTRACTION: 'cap.entity_extraction.enabled',
  SMART_REPLY: 'cap.smart_reply.enabled',
})

const K = CAPABILITY_KEYS

export type CapabilityKey = (typeof K)[keyof typeof K]
export type SwitchKey = Exclude<CapabilityKey, typeof K.APP_LOCK_MIN | typeof K.TOUR_SEEN>
export type CapabilityValue = boolean | number | string

/** The capture accelerators. One counts as on only while the master switch is on as well. */
export const TAVRIN_KEYS = Object.freeze([
  K.MRZ,
  K.NFC_PASSPORT,
  K.BCBP,
  K.DOC_SCANNER,
  K.UNIFIED_SCAN,
  K.VOICE_WIZARD,
  K.BLE_THERMOMETER,
  K.SHORTCUTS,
  K.FACE_MATCH,
  K.TRANSLATE,
  K.ENTITY_EXTRACTION,
  K.SMART_REPLY,
] as const)

const OFF_BY_DEFAULT: readonly string[] = [
  K.VOICE,
  K.APP_LOCK,
  K.TAVRIN_FROZEN,
  ...TAVRIN_KEYS.filter((key) => key !== K.MRZ),
]

/** The two settings that hold a value; every other key is a switch. */
const VALUE_DEFAULTS = new Map<string, CapabilityValue>([
  [K.APP_LOCK_MIN, 5],
  [K.TOUR_SEEN, ''],
])

const DEFAULTS = new Map<string, CapabilityValue>(
  Object.values(K).map((key) => [key, VALUE_DEFAULTS.get(key) ?? !OFF_BY_DEFAULT.includes(key)]),
)

const isOn = (stored: string) => stored === '1' || stored === 'true'

/** Whether a switch is on; the two valued settings answer with their stored text. */
export function isEnabled(key: SwitchKey): boolean
export function isEnabled(key: string): CapabilityValue
export function isEnabled(key: string): CapabilityValue {
  const stored = readText(key)
  if (stored === null) return DEFAULTS.get(key) ?? true
  return VALUE_DEFAULTS.has(key) ? stored : isOn(stored)
}

/** "5" is the number 5; "05" and "5.0" stay text. */
function numberOrText(stored: string): number | string {
  const number = Number(stored)
  return Number.isFinite(number) && String(number) === stored ? number : stored
}

export function getValue(key: string): CapabilityValue | undefined {
  const stored = readText(key)
  if (stored === null) return DEFAULTS.get(key)
  return VALUE_DEFAULTS.has(key) ? numberOrText(stored) : isOn(stored)
}

type Listener = (value: unknown) => void
const listenersOf = new Map<string, Set<Listener>>()

function tell(listener: Listener, value: unknown): void {
  try {
    listener(value)
  } catch (error) {
    console.debug('[capabilities] listener threw:', messageOf(error))
  }
}

export function setEnabled(key: string, value: unknown): void {
  const text = VALUE_DEFAULTS.has(key) ? String(value) : value ? '1' : '0'
  if (!writeText(key, text)) console.debug('[capabilities] setEnabled failed:', `${key} could not be stored`)
  listenersOf.get(key)?.forEach((listener) => tell(listener, value))
  try {
    emitPageEvent('capability-changed', { key, value })
  } catch (error) {
    console.debug('[capabilities] notify failed:', messageOf(error))
  }
}

/** Follows one key until the returned function is called. */
export function subscribe(key: string, listener: Listener): () => void {
  const listeners = listenersOf.get(key) ?? new Set()
  listenersOf.set(key, listeners.add(listener))
  return () => {
    listeners.delete(listener)
  }
}

export const snapshot = (): Record<string, CapabilityValue | undefined> =>
  Object.fromEntries(Object.values(K).map((key) => [key, getValue(key)]))

export const isTavrinFeatureOn = (key: SwitchKey): boolean => isEnabled(K.TAVRIN_MASTER) && isEnabled(key)

const VOICE_RETIRED_KEY = 'cap.voice.retired_v1'

/** Dictation is no longer offered by default: it goes off once, and stays as the officer sets it later. */
function retireVoiceOnce(): void {
  if (readText(VOICE_RETIRED_KEY) !== null) return
  if (writeText(K.VOICE, '0') && writeText(K.VOICE_WIZARD, '0')) writeText(VOICE_RETIRED_KEY, '1')
}

retireVoiceOnce()
