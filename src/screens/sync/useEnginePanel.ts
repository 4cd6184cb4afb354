/*
 * Keeps a current picture of the sync engine while the panel is shown, and lets the user flush it
 * or reset stale records. Events update the picture at once, and a timer reads everything every
 * two seconds, including the figures of the surrounding screen. Both actions end with another
 * reading, whether they succeeded or not.
 */
import { ref, shallowRef } from 'vue'
import { messageOf } from '@/core/errors'
import { plural } from '@/core/text'
import { flushAll, getPendingCounts, resetStaleRecords, syncEngineState } from '@/sync/engine'
import { onSyncEvent, recentSyncEvents } from '@/sync/events'
import type { PendingCount } from '@/sync/pendingCounts'
import { useWhileShown } from '@/ui/useWhileShown'
import { showToast } from './syncToast'

const READ_EVERY_MS = 2000
const SHOWN_EVENTS = 50

/** The background engine as it works, and the two ways to push it. `refresh` reads the screen's own figures. */
export function useEnginePanel(refresh: () => Promise<void>) {
  const engine = shallowRef(syncEngineState())
  const counts = shallowRef<PendingCount[]>([])
  // The last fifty are taken and turned round so that the newest comes first. The slice is a copy,
  // so the reversal leaves the engine's own list alone.
  const newestEvents = () => recentSyncEvents().slice(-SHOWN_EVENTS).reverse()
  const events = shallowRef(newestEvents())
  const isFlushing = ref(false)
  const isResetting = ref(false)

  async function refreshPendingCounts(): Promise<void> {
    // If the counts can't be read, the old ones stay on display.
    counts.value = await getPendingCounts().catch(() => counts.value)
  }

  function readAll(): void {
    engine.value = syncEngineState()
    void refreshPendingCounts()
    // The error is caught here because nobody awaits this call; the next reading tries again
    // anyway.
    refresh().catch((error: unknown) => console.error('[SY] refresh', error))
  }

  useWhileShown(() => {
    const stopListening = onSyncEvent(() => {
      events.value = newestEvents()
      engine.value = syncEngineState()
    })
    // Events that came while the panel was hidden were not heard, so the list is read once more on
    // showing.
    events.value = newestEvents()
    readAll()
    const timer = setInterval(readAll, READ_EVERY_MS)
    // Both the timer and the listener have to go, or each new showing would add another pair.
    return () => {
      clearInterval(timer)
      stopListening()
    }
  })

  return {
    engine,
    counts,
    events,
    isFlushing,
    isResetting,

    async forceFlush(): Promise<void> {
      if (isFlushing.value) return
      isFlushing.value = true
      try {
        await flushAll('SyncCenter:force-flush')
      } catch (error) {
        showToast(`Engine flush failed: ${messageOf(error) || 'unknown'}`, 'danger')
      } finally {
        isFlushing.value = false
        readAll()
      }
    },

    async resetStale(): Promise<void> {
      if (isResetting.value) return
      isResetting.value = true
      try {
        const count = await resetStaleRecords()
        showToast(`Reset ${plural(count, 'stale record')} — engine will retry now.`)
        // The reset records are sent right away, and the button stays busy until that flush is
        // over.
        await flushAll('SyncCenter:after-reset')
      } catch (error) {
        showToast(`Reset failed: ${messageOf(error) || 'unknown'}`, 'danger')
      } finally {
        isResetting.value = false
        readAll()
      }
    },
  }
}
