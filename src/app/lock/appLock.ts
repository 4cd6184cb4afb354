import { onMounted, onUnmounted, reactive, readonly } from 'vue'
import { endSession } from '@/access/session'
import { messageOf } from '@/core/errors'
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import { readText, removeKey, writeText } from '@/core/storage'
import { clearPin, hasPin } from '@/plugins/biometric'
import { CAPABILITY_KEYS, isEnabled } from '@/plugins/capabilities'
import { signedInUser } from '../signedInUser'

const LAST_ACTIVE_KEY = 'app.lock.last_active_at'
/** There while this tab waits for the PIN, also across a reload. */
const WAITING_KEY = 'app.lock.waiting'
const DEFAULT_IDLE_MINUTES = 5

const lock = reactive({ open: false, forceSetup: false })
export const appLock = readonly(lock)

const noteActivity = () => void writeText(LAST_ACTIVE_KEY, String(Date.now()))

function idleMinutes(): number {
  const since = Number(readText(LAST_ACTIVE_KEY))
  // A clock that was put back must not hold the lock open.
  return since > 0 ? Math.abs(Date.now() - since) / 60_000 : Infinity
}

function allowedIdleMinutes(): number {
  const minutes = Number(readText(CAPABILITY_KEYS.APP_LOCK_MIN) ?? DEFAULT_IDLE_MINUTES)
  return Number.isFinite(minutes) && minutes > 0 ? minutes : DEFAULT_IDLE_MINUTES
}

const isLockWanted = () => signedInUser.value !== null && Boolean(isEnabled(CAPABILITY_KEYS.APP_LOCK))

/**
 * Asks for the PIN, or for a new one where there is none. Another tab may have signed an officer out and
 * taken the PIN along: then a new PIN must not open what the old one had locked.
 */
function openLock(forceSetup: boolean): void {
  if (!hasPin() && readText(WAITING_KEY, 'tab') !== null) return pinForgotten()
  if (!forceSetup) writeText(WAITING_KEY, '1', 'tab')
  lock.forceSetup = forceSetup
  lock.open = true
}

export function closeLock(): void {
  removeKey(WAITING_KEY, 'tab')
  lock.open = false
  lock.forceSetup = false
}

/** At the start the application locks whatever the idle time. */
export function lockAtStart(): void {
  try {
    if (isLockWanted()) openLock(!hasPin())
    else noteActivity()
  } catch (error) {
    console.debug('[applock] cold-start check failed:', messageOf(error))
  }
}

function onVisibility(): void {
  if (document.hidden) return noteActivity()
  if (!isLockWanted()) return
  if (!hasPin()) openLock(true)
  else if (idleMinutes() >= allowedIdleMinutes()) openLock(false)
}

export function unlocked(): void {
  closeLock()
  noteActivity()
  emitPageEvent('app-lock-changed', {})
}

/** Without the PIN the way back leads through the sign-in. The lock covers the records until then. */
export function pinForgotten(): void {
  removeKey(WAITING_KEY, 'tab')
  clearPin()
  endSession()
  noteActivity()
  location.reload()
}

const ACTIVITY = ['pointerdown', 'keydown', 'touchstart', 'scroll'] as const

/** Follows activity, visibility and requests for a new PIN while the root view is mounted. */
export function useAppLock(): void {
  const watch = new AbortController()
  const { signal } = watch
  const stopRequests = onPageEvent('app-lock-request-setup', () => openLock(true))
  onMounted(() => {
    for (const event of ACTIVITY)
      window.addEventListener(event, noteActivitySparingly, { passive: true, capture: true, signal })
    document.addEventListener('visibilitychange', onVisibility, { signal })
  })
  onUnmounted(() => {
    watch.abort()
    stopRequests()
  })
}

const NOTE_EVERY_MS = 180_000
let notedAt = 0

// Idle time counts from when the page was hidden, which notes it too. A browser whose storage changes all the time takes
// it to the disk once a minute, and with it the decisions about alerts that wait there for the network.
function noteActivitySparingly(): void {
  if (Date.now() - notedAt < NOTE_EVERY_MS) return
  notedAt = Date.now()
  noteActivity()
}
