import { onMounted, onUnmounted, reactive, readonly } from 'vue'
import { endSession } from '@/access/session'
import { messageOf } from '@/core/errors'
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import { readText, writeText } from '@/core/storage'
import { clearPin, hasPin } from '@/plugins/biometric'
import { CAPABILITY_KEYS, isEnabled } from '@/plugins/capabilities'
import { signedInUser } from '../signedInUser'

const LAST_ACTIVE_KEY = 'app.lock.last_active_at'
const DEFAULT_IDLE_MINUTES = 5

const lock = reactive({ open: false, forceSetup: false })
export const appLock = readonly(lock)

const noteActivity = () => void writeText(LAST_ACTIVE_KEY, String(Date.now()))

function idleMinutes(): number {
  const since = Number(readText(LAST_ACTIVE_KEY))
  return since > 0 ? (Date.now() - since) / 60_000 : Infinity
}

function allowedIdleMinutes(): number {
  const minutes = Number(readText(CAPABILITY_KEYS.APP_LOCK_MIN) ?? DEFAULT_IDLE_MINUTES)
  return Number.isFinite(minutes) && minutes > 0 ? minutes : DEFAULT_IDLE_MINUTES
}

const isLockWanted = () => signedInUser.value !== null && Boolean(isEnabled(CAPABILITY_KEYS.APP_LOCK))

function openLock(forceSetup: boolean): void {
  lock.forceSetup = forceSetup
  lock.open = true
}

export function closeLock(): void {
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
  lock.open = false
  noteActivity()
  emitPageEvent('app-lock-changed', {})
}

/** Without the PIN the way back leads through the sign-in. The lock covers the records until then. */
export function pinForgotten(): void {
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

let notedAt = 0

// Idle time is counted in minutes; a scroll raises dozens of events a second.
function noteActivitySparingly(): void {
  if (Date.now() - notedAt < 1000) return
  notedAt = Date.now()
  noteActivity()
}
