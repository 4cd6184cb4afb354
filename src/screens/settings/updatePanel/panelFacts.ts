/*
 * Turns the update service's refs, the circuit and the last probe into labelled rows with a tone,
 * and into one word for the whole panel. `liveFacts` makes the translated rows for the officer,
 * `rawFacts` colours the plain text pairs of `rawState`. These functions read the refs when called
 * and keep nothing, so they have to run inside a computed or a render to stay current.
 */
import { t } from '@/i18n/displayLanguage'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import type { Fact } from '@/ui/FactList.vue'
import type { Tone } from '@/ui/tone'
import { rawState } from './panelReport'
import type { useUpdatePanel } from './useUpdatePanel'

type Ota = ReturnType<typeof useOtaUpdate>

/**
 * Shared by the live and the raw rows. A result that is not listed gets no tone.
 */
const RESULT_TONES: Readonly<Record<string, Tone>> = {
  failed: 'critical',
  breaking: 'critical',
  available: 'ok',
  downloaded: 'ok',
  applied: 'ok',
}

/** The panel's state in a word; the first that fits. */
export function panelState(ota: Ota): { text: string; tone?: Tone } {
  // Comes first, so an error hides an update that is ready: with `lastError` set and `downloaded`
  // true the word is 'error'.
  if (ota.lastError.value || ota.lastResult.value === 'failed') return { text: 'error', tone: 'critical' }
  // Asked before `updateAvailable`, since both can be true at once and the later stage should
  // show.
  if (ota.downloaded.value) return { text: 'update ready', tone: 'warning' }
  if (ota.updateAvailable.value) return { text: 'update available', tone: 'warning' }
  if (ota.pluginReady.value) return { text: 'healthy', tone: 'ok' }
  // Nothing to warn of yet, hence no tone: the plugin is still starting, or there is none in the
  // browser.
  return { text: ota.isNative.value ? 'initialising' : 'web-only' }
}

export function liveFacts({ ota, circuit, probe }: ReturnType<typeof useUpdatePanel>): Fact[] {
  // Plain values from here on, no longer reactive; a new countdown second shows only when this
  // function runs again.
  const { open, failures, secondsLeft } = circuit.state
  const result = ota.lastResult.value
  const found = probe.value
  const yes = (isTrue: boolean, text: string) => t(isTrue ? text : 'No')
  // Looks for the `error` key, because `ok: false` alone does not say whether the server answered.
  const isWell = found !== null && !('error' in found)
  return [
    {
      label: t('Platform'),
      value: t(ota.isNative.value ? '✓ Native Android' : '✗ Web preview — OTA disabled'),
      tone: ota.isNative.value ? 'ok' : 'critical',
    },
    {
      label: t('Plugin ready'),
      value: t(ota.pluginReady.value ? '✓ Initialised' : '⏳ Not yet initialised'),
    },
    { label: t('Active bundle'), value: ota.currentBundle.value?.version ?? 'builtin', verbatim: true },
    {
      label: t('Server latest'),
      value: ota.latestKnown.value?.version ?? t('— not checked yet'),
      verbatim: true,
    },
    { label: t('Update available'), value: yes(ota.updateAvailable.value, '✓ Yes') },
    { label: t('Downloaded & ready'), value: yes(ota.downloaded.value, '✓ Ready to apply') },
    {
      label: t('Last result'),
      value: result ?? t('— none'),
      tone: RESULT_TONES[result ?? ''],
      verbatim: true,
    },
    { label: t('Last error'), value: ota.lastError.value ?? t('None'), verbatim: true },
    {
      label: t('Circuit breaker'),
      value: open
        ? `OPEN — ${failures} failures (resets in ${secondsLeft}s)`
        : `Closed — ${failures} failure(s)`,
      tone: open ? 'critical' : 'ok',
      verbatim: true,
    },
    {
      label: t('Server probe latency'),
      value: !found
        ? t('— not probed yet')
        : 'error' in found
          ? found.error
          : `${found.latencyMs}ms — ${found.status}`,
      tone: found ? (isWell ? 'ok' : 'critical') : undefined,
      verbatim: true,
    },
    { label: t('Last check'), value: ota.lastCheckAt.value ?? t('— never'), verbatim: true },
    { label: t('Device ID'), value: ota.deviceId.value ?? t('— native only'), verbatim: true },
    { label: t('Channel'), value: ota.channel.value ?? t('— native only'), verbatim: true },
    { label: t('Plugin version'), value: ota.pluginVersion.value, verbatim: true },
    { label: t('Download pct'), value: ota.isDownloading.value ? `${ota.downloadPct.value}%` : '—' },
  ]
}

/**
 * Compares with 'true', 'false' and 'null' as text, because `rawState` has already made strings of
 * the values. Its keys must match those of `rawState` exactly, or a row silently loses its tone.
 */
function rawTone(key: string, value: string): Tone | undefined {
  // No result arrives as 'null', which has no entry in the table and so gets no tone.
  if (key === 'lastResult') return RESULT_TONES[value]
  if (key === 'lastError') return value === 'null' ? undefined : 'critical'
  // Just this key is critical when false; for others, such as `isChecking`, false is an ordinary
  // state.
  if (key === 'isNative' && value === 'false') return 'critical'
  if (value !== 'true') return undefined
  // True is good news for each flag but this one: a breaking update.
  return key === 'latestKnown.breaking' ? 'critical' : 'ok'
}

export const rawFacts = (ota: Ota): Fact[] =>
  rawState(ota).map(([label, value]) => ({ label, value, tone: rawTone(label, value), verbatim: true }))
