/*
 * Plays short vibration patterns without making the caller wait. A pattern is a list of steps,
 * each a function of the loaded service; play looks at the switch, loads the service at first use
 * and then runs the steps in turn. Failures to load or play end in the debug log and do not reach
 * the screen.
 */
import { messageOf } from '@/core/errors'
import { readText, writeText } from '@/core/storage'
import { CAPABILITY_KEYS } from './capabilities'
import type { DeviceServices } from './deviceServices'
import { isNative, loadService } from './platform'

type Haptics = DeviceServices['haptics']
type Step = (service: Haptics) => Promise<void>

const impact =
  (style: keyof Haptics['ImpactStyle']): Step =>
  ({ Haptics, ImpactStyle }) =>
    Haptics.impact({ style: ImpactStyle[style] })

const pulse =
  (type: keyof Haptics['NotificationType']): Step =>
  ({ Haptics, NotificationType }) =>
    Haptics.notification({ type: NotificationType[type] })

const pause =
  (ms: number): Step =>
  () =>
    new Promise((resolve) => setTimeout(resolve, ms))

export function hapticsEnabled(): boolean {
  const stored = readText(CAPABILITY_KEYS.HAPTICS)
  // Nothing stored counts as on; once something is stored, only '1' does.
  return stored === null || stored === '1'
}

export function setHapticsEnabled(on: boolean): void {
  writeText(CAPABILITY_KEYS.HAPTICS, on ? '1' : '0')
}

async function load(): Promise<Haptics | null> {
  try {
    if (!isNative()) return null
  } catch (error) {
    console.debug('[haptics] platform probe failed:', messageOf(error))
    return null
  }
  try {
    const service = await loadService('haptics')
    // Thrown into the catch below, so a module without its entry point ends like a failed load:
    // logged, with null as the answer.
    if (!service?.Haptics) throw new Error('Haptics export missing')
    return service
  } catch (error) {
    console.debug('[haptics] plugin unavailable:', messageOf(error))
    return null
  }
}

/**
 * Keeps the promise, not the service, so patterns started together share one load. A null answer
 * is kept as well and is not tried again while the module lives.
 */
let loading: Promise<Haptics | null> | undefined

async function play(steps: Step[]): Promise<void> {
  // Read at every play and before loading, so a switched-off phone never loads the plugin on this
  // account.
  if (!hapticsEnabled()) return
  const service = await (loading ??= load())
  if (!service) return
  try {
    // Awaiting each step keeps the order and lets a rejection skip the rest.
    for (const step of steps) await step(service)
  } catch (error) {
    console.debug('[haptics] call failed:', messageOf(error))
  }
}

/** A pattern starts and is forgotten: no screen waits for the phone to shake. */
const pattern =
  (...steps: Step[]) =>
  (): void =>
    void play(steps)

export const hapticLight = pattern(impact('Light'))
export const hapticSuccess = pattern(pulse('Success'))
export const hapticWarning = pattern(pulse('Warning'))
export const hapticError = pattern(impact('Medium'))
export const hapticCritical = pattern(impact('Heavy'), pause(90), pulse('Error'))
