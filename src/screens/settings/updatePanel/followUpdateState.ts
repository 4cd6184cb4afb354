/*
 * Sets up watchers on the refs of the update service and turns their changes into log lines. They
 * do not run at once, so values that stand at the call are not logged, and Vue batches them: a
 * value that changes and returns within one tick leaves no line.
 */
import { watch, type Ref } from 'vue'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import type { EventLog, LogLevel } from './eventLog'

/** Writes into the log what the update service does by itself. */
export function followUpdateState(ota: ReturnType<typeof useOtaUpdate>, log: EventLog): void {
  // `line` returns false to keep a change out of the log.
  function note<T>(source: Ref<T>, line: (now: T, before: T) => string | false, level: LogLevel = 'info') {
    watch(source, (now, before) => {
      const message = line(now, before)
      if (message) log.add(level, 'composable', message)
    })
  }
  note(ota.isChecking, (now) => `isChecking → ${now}`)
  note(ota.isDownloading, (now) => (now ? 'isDownloading → true' : 'isDownloading → false (ended)'))
  note(ota.isApplying, (now) => `isApplying → ${now}`)
  // Leaves out 0 and 100, so the log gets just the steps in between.
  note(ota.downloadPct, (now) => ota.isDownloading.value && now >= 1 && now <= 99 && `download ${now}%`)
  // Watched directly because the level depends on the new value, while `note` fixes it beforehand.
  watch(ota.lastResult, (now, before) => {
    const isBad = now === 'failed' || now === 'breaking'
    if (now) log.add(isBad ? 'error' : 'ok', 'composable', `lastResult: ${before ?? null} → ${now}`)
  })
  note(ota.lastError, (now) => Boolean(now) && `lastError: ${now}`, 'error')
  // Watches the version, not the object, so a new object with the same version adds no line.
  watch(
    () => ota.currentBundle.value?.version,
    (now, before) => now && log.add('ok', 'composable', `bundle: ${before ?? null} → ${now}`),
  )
  note(ota.updateAvailable, (now) => now && 'updateAvailable → true', 'ok')
  note(ota.downloaded, (now) => now && 'downloaded → true (ready to apply)', 'ok')
  note(ota.pluginReady, (now) => now && 'pluginReady → true')
}
