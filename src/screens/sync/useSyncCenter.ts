import { computed, ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { readAfresh } from '@/db/changes'
import { useOnline } from '@/frames/useOnline'
import { flushAll } from '@/sync/engine'
import type { CenterStoreName } from '@/sync/manual/centerStores'
import {
  abortedBy,
  readLastSync,
  retryAllFailed,
  retryRecord,
  syncNow,
  syncStore,
  type Progress,
  type RunOutcome,
} from '@/sync/manual/runs'
import { loadStats, type CenterStatistics, type FailedRecord } from '@/sync/manual/statistics'
import { countWaitingWork, totalWaiting, type WaitingWork } from '@/sync/waitingWork'
import { showToast } from './syncToast'

/** What waits on the device, and the runs that an officer starts. One at a time. */
export function useSyncCenter() {
  const isOnline = useOnline()
  const statistics = shallowRef<CenterStatistics>({ rows: [], failed: [] })
  /** Of everybody who works with this phone, as the menu and the question before signing out count it. */
  const waiting = shallowRef<readonly WaitingWork[]>([])
  /** False until the figures have been read for the first time. */
  const isRead = ref(false)
  const isLoading = ref(false)
  const isBusy = ref(false)
  const progress = shallowRef<Progress | null>(null)
  const outcome = shallowRef<RunOutcome | null>(null)
  const lastSync = ref(readLastSync())

  const totals = computed(() => {
    const sum = (name: 'synced' | 'pending' | 'failed' | 'quarantined') =>
      statistics.value.rows.reduce((total, row) => total + row[name], 0)
    return {
      synced: sum('synced'),
      pending: sum('pending') + totalWaiting(besideStores.value),
      failed: sum('failed'),
      quarantined: sum('quarantined'),
    }
  })
  const queued = computed(() => totalWaiting(waiting.value))
  /** What waits and has no card among the stores. */
  const besideStores = computed(() => {
    const shown = new Set<string>(statistics.value.rows.map(({ store }) => store.key))
    return waiting.value.filter(({ key, pending }) => pending > 0 && !shown.has(key))
  })

  /** Keeps the figures as they are when they can't be read. */
  async function refresh(): Promise<void> {
    statistics.value = (await loadStats()) ?? statistics.value
    waiting.value = await countWaitingWork()
    isRead.value = true
  }
  async function reload(): Promise<void> {
    isLoading.value = true
    try {
      await refresh()
    } finally {
      isLoading.value = false
    }
  }

  async function run(work: (follow: (progress: Progress) => void) => Promise<void>): Promise<void> {
    isBusy.value = true
    outcome.value = null
    try {
      await work((now) => (progress.value = now))
    } catch (error) {
      outcome.value = abortedBy(error)
    } finally {
      progress.value = null
      isBusy.value = false
      lastSync.value = readLastSync()
      await reload()
    }
  }

  function mayStart(offline: string, signedOut: string): boolean {
    if (isBusy.value) return false
    if (!isOnline.value) showToast(offline, 'warning')
    else if (!readSignedInUser().id) showToast(signedOut, 'danger')
    else return true
    return false
  }

  return {
    isOnline,
    statistics,
    totals,
    queued,
    besideStores,
    isRead,
    isLoading,
    isBusy,
    progress,
    outcome,
    lastSync,
    refresh,

    /** The officer wants to know how it really is. */
    async reload(): Promise<void> {
      readAfresh()
      await reload()
    },

    async syncEverything(): Promise<void> {
      if (!mayStart('Device is offline.', 'Session expired — please log in again.')) return
      await run(async (follow) => {
        outcome.value = await syncNow(follow)
        // Some records are sent by the engine alone.
        await flushAll('SyncCenter:sync-now')
      })
    },

    async syncOneStore(key: CenterStoreName): Promise<void> {
      if (!mayStart('Device is offline.', 'Session expired.')) return
      await run(async (follow) => void (outcome.value = await syncStore(key, follow)))
    },

    async retryAll(): Promise<void> {
      if (!mayStart('Offline — cannot retry.', 'Session expired — please log in again.')) return
      await run(async (follow) => {
        const { requeued, outcome: result } = await retryAllFailed(statistics.value.failed, follow)
        outcome.value = result
        if (!requeued) showToast('No failed records to reset.', 'warning')
      })
    },

    async retryOne(failed: FailedRecord): Promise<void> {
      if (!mayStart('Offline.', 'Session expired.')) return
      await run(async () => {
        const result = await retryRecord(failed)
        if (result === true) showToast('Uploaded.')
        else if (result === 'skipped') showToast('Open case view to complete sync.', 'warning')
        else if (result) {
          showToast('Still failing — see error.', 'danger')
          // The record waits again and has left the list that showed its error.
          outcome.value = { level: 'err', title: 'Sync failed', desc: result.error }
        } else if (!failed.store.push) showToast('This record type syncs via its own view.', 'warning')
      })
    },
  }
}
