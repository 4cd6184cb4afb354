/*
 * Decides which message about an update, if any, the officer sees, and remembers when he put it
 * away. `updateNotice` reads the updater's refs and returns the first case that applies, while
 * `useDismissal` keeps the time of dismissal in storage. The two are independent: the caller
 * combines them.
 */
import { ref, watch } from 'vue'
import { DAY_MS } from '@/core/durations'
import { readText, writeText } from '@/core/storage'
import { useOtaUpdate } from '@/services/updates/otaUpdate'
import { t, tWith } from '@/i18n/displayLanguage'
import { OTA_BANNER_KEY } from '@/services/updates/updateState'

const DISMISSAL_MS = DAY_MS

export interface UpdateNotice {
  state: 'failed' | 'ready' | 'available'
  icon: string
  title: string
  message: string
  button?: { label: string; run: () => Promise<unknown> }
}

/** What the officer should know about an update now, or null. */
export function updateNotice(ota = useOtaUpdate()): UpdateNotice | null {
  // The order of the checks is the priority. A failed attempt is reported even if a bundle is
  // downloaded, and a downloaded one is offered before a breaking release is mentioned.
  if (!ota.isNative.value) return null
  const version = ota.latestKnown.value?.version
  if (ota.lastResult.value === 'failed')
    return {
      state: 'failed',
      icon: '⚠️',
      title: t('Update failed'),
      message: ota.lastError.value || t('The last update attempt did not complete.'),
      button: { label: t('Retry'), run: ota.checkNow },
    }
  if (ota.downloaded.value)
    return {
      state: 'ready',
      icon: '⬆️',
      title: t('Update ready'),
      message: version
        ? tWith('Version {version} downloaded. Tap to apply.', { version })
        : t('A new version is downloaded.'),
      button: { label: t('Apply now'), run: ota.applyDownloadedNow },
    }
  if (ota.lastResult.value === 'breaking')
    return {
      state: 'available',
      icon: '✨',
      title: t('New version requires app store update'),
      message: t('Please install the latest APK from the store.'),
    }
  if (!ota.updateAvailable.value) return null
  return { state: 'available', icon: '✨', title: t('Update available'), message: downloadText(ota, version) }
}

function downloadText(ota: ReturnType<typeof useOtaUpdate>, version: string | undefined): string {
  // A percentage appears only above 0 and is rounded, so 41.4 reads as 41%.
  if (ota.isDownloading.value)
    return ota.downloadPct.value > 0
      ? `${t('Downloading')} ${Math.round(ota.downloadPct.value)}%`
      : t('Downloading…')
  return version
    ? tWith('Version {version} found — downloading in the background…', { version })
    : t('A new version is downloading…')
}

/** A dismissal rests for a day, or until the updater has something new to say. */
export function useDismissal() {
  const { lastResult, lastError } = useOtaUpdate()
  // Missing or non-numeric text becomes 0 or NaN; neither is greater than 0, so the notice counts
  // as not dismissed.
  const dismissedAt = Number(readText(OTA_BANNER_KEY))
  const isDismissed = ref(dismissedAt > 0 && Date.now() - dismissedAt < DISMISSAL_MS)
  // With `sync` the flag falls at the moment of the change, not at the next flush. The stored time
  // is left alone, so an instance created later within the day starts out dismissed again.
  watch([lastResult, lastError], () => (isDismissed.value = false), { flush: 'sync' })

  function dismiss(): void {
    isDismissed.value = true
    writeText(OTA_BANNER_KEY, String(Date.now()))
  }
  return { isDismissed, dismiss }
}
