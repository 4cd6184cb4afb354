/*
 * Condenses the sync engine's state and the counts of waiting records into one state and one line
 * of text. The refs belong to the module, so all components that show them share the same values.
 * `refreshSyncIndicator` writes them, and `useSyncIndicator` calls it on mounting, every two
 * seconds, and at sync events and network changes.
 */
import { computed, onMounted, onUnmounted, readonly, ref } from 'vue'
import { t, tWith } from '@/i18n/displayLanguage'
import { onSyncEvent } from '@/sync/events'
import { countWaitingWork, totalWaiting } from '@/sync/waitingWork'
import { noteWaiting } from './databaseNotice'

export type SyncState = 'offline' | 'syncing' | 'unsynced' | 'synced'

const READ_EVERY_MS = 2_000

const state = ref<SyncState>('synced')
const pending = ref(0)
const stuck = ref(0)

/** How many records wait for upload, as last counted. */
export const pendingTotal = readonly(pending)
export const syncState = readonly(state)

const TEXTS: Record<SyncState, () => string> = {
  offline: () => t('Offline — auto-sync paused'),
  syncing: () => tWith('Syncing… {count} pending', { count: pending.value }),
  unsynced: () =>
    stuck.value > 0
      ? tWith('{count} pending ({stuck} stuck)', { count: pending.value, stuck: stuck.value })
      : tWith('{count} pending', { count: pending.value }),
  synced: () => t('All synced'),
}
export const syncText = computed(() => TEXTS[state.value]())

export async function refreshSyncIndicator(): Promise<void> {
  try {
    // Loaded at the first call, so importing this module does not pull in the engine; a failed
    // load ends in the `catch` like a failed count.
    const { syncEngineState } = await import('@/sync/engine')
    const engine = syncEngineState()
    // Set before the count, so the offline text appears even if counting fails. The return further
    // down keeps the state from being overwritten once the numbers are current.
    if (!engine.online) state.value = 'offline'
    const work = await countWaitingWork()
    pending.value = totalWaiting(work)
    stuck.value = work.reduce((sum, kind) => sum + kind.stuck4xx, 0)
    noteWaiting(pending.value)
    if (!engine.online) return
    // A running upload outranks the count: the state is `syncing` even with 0 pending.
    if (engine.flushing) state.value = 'syncing'
    else state.value = pending.value > 0 ? 'unsynced' : 'synced'
  } catch {
    // The last state stands.
  }
}

/** Keeps the indicator current while the calling component is mounted. */
export function useSyncIndicator(): void {
  const refresh = () => void refreshSyncIndicator()
  let stop = () => {}
  onMounted(() => {
    refresh()
    const timer = setInterval(refresh, READ_EVERY_MS)
    const unsubscribe = onSyncEvent(refresh)
    window.addEventListener('online', refresh)
    window.addEventListener('offline', refresh)
    stop = () => {
      clearInterval(timer)
      unsubscribe()
      window.removeEventListener('online', refresh)
      window.removeEventListener('offline', refresh)
    }
  })
  onUnmounted(() => stop())
}
