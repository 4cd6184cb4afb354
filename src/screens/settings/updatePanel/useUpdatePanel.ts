/*
 * Holds the state behind the update panel and carries out its actions on top of the update
 * service. An action first passes its guards, then raises its busy flag while it works, and
 * reports through the log and, for polls, applies and resets, a short feedback text. Polls also
 * feed the circuit breaker, which refuses further polls while it is open. The function must be
 * called in a component's setup, because it registers hooks that start the permission check and
 * stop the timers.
 */
import { onMounted, onUnmounted, reactive, ref, shallowRef } from 'vue'
import { messageOf } from '@/core/errors'
import { removeKey } from '@/core/storage'
import { withTimeout } from '@/core/timeLimit'
import { useOtaUpdate } from '@/services/updates/otaUpdate'
import { OTA_BANNER_KEY, OTA_STATE_KEY } from '@/services/updates/updateState'
import { createCircuitBreaker } from './circuitBreaker'
import { createEventLog } from './eventLog'
import { followUpdateState } from './followUpdateState'
import { probeServer, type ServerProbe } from './healthProbe'
import { createPanelCopies } from './panelCopies'
import { checkPermissions, unknownPermissions } from './updatePermissions'
import { auditStorage, type AuditRow } from './storageAudit'
import { pendingTests, runTests } from './testSuite'

const FEEDBACK_MS = 4000
/**
 * The limit spans the whole poll, so both attempts and the pause of 1.2 seconds between them have
 * to fit into 15 seconds.
 */
const POLL = { limitMs: 15_000, attempts: 2, pauseMs: 1200 }
const APPLY_MS = 12_000

/** The panel's whole state and everything that its buttons do. It lasts as long as the settings are open. */
export function useUpdatePanel() {
  const ota = useOtaUpdate()
  const log = createEventLog()
  const circuit = createCircuitBreaker(log)
  const busy = reactive({ poll: false, apply: false, suite: false, probe: false, audit: false })
  const permissions = shallowRef(unknownPermissions())
  const probe = shallowRef<ServerProbe | null>(null)
  const audit = shallowRef<AuditRow[] | null>(null)
  const tests = ref(pendingTests())
  const hasRunTests = ref(false)
  const runningTest = ref(0)
  const feedback = ref('')
  let feedbackTimer: ReturnType<typeof setTimeout> | undefined

  function tell(text: string): void {
    feedback.value = text
    // Without this, the timer of an earlier text would wipe a later one: a text told at 0 s and
    // another at 3 s would both be gone at 4 s, where the second should stay until 7 s.
    clearTimeout(feedbackTimer)
    feedbackTimer = setTimeout(() => (feedback.value = ''), FEEDBACK_MS)
  }

  /** One at a time of each kind. */
  async function alone(kind: keyof typeof busy, work: () => Promise<void>): Promise<void> {
    // A second call of the same kind is dropped without a word. Nothing is awaited between this
    // test and the next line, so two quick clicks can't both get through.
    if (busy[kind]) return
    busy[kind] = true
    try {
      await work()
    } finally {
      busy[kind] = false
    }
  }

  async function withRetry<Answer>(
    work: () => Promise<Answer>,
    attempts = 3,
    pauseMs = 800,
    label = 'op',
  ): Promise<Answer> {
    // The loop has no end condition of its own: it is left by the return of a success or by the
    // throw after the last attempt. Only a thrown error is retried; an outcome that merely says it
    // failed is returned at once.
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await work()
      } catch (error) {
        log.add('warn', 'retry', `${label} attempt ${attempt}/${attempts} failed: ${messageOf(error)}`)
        if (attempt >= attempts) throw error
        // The pause doubles each time, so the defaults wait 800 ms and then 1600 ms before the
        // third and last attempt. A poll has two attempts and waits 1200 ms once.
        await new Promise((resolve) => setTimeout(resolve, pauseMs * 2 ** (attempt - 1)))
      }
    }
  }

  // Polling and applying exclude each other, which the flag for a single kind can't ensure. True
  // means that the caller must stop; the reason is already in the log.
  function isBlocked(source: 'poll' | 'apply'): boolean {
    if (!busy.poll && !busy.apply) return false
    log.add('warn', source, 'Blocked — another operation in progress')
    return true
  }

  async function forcePoll(): Promise<void> {
    if (isBlocked('poll')) return
    if (circuit.state.open) return log.add('warn', 'poll', 'Blocked — circuit breaker is open')
    await alone('poll', async () => {
      log.add('info', 'poll', 'Force poll initiated (timeout=15s, max_retries=2)')
      try {
        const polling = withRetry(ota.checkNow, POLL.attempts, POLL.pauseMs, 'poll')
        const outcome = await withTimeout(polling, POLL.limitMs, 'poll')
        const { lastResult, lastError, latestKnown } = ota
        // An outcome is ok whenever the server has answered, even with a refusal. An answer of
        // "blocked" without a version therefore clears the failures and reads "Server: blocked —
        // version unknown".
        if (outcome.ok) {
          circuit.succeed()
          const summary =
            lastResult.value === 'no_new'
              ? 'Server: no new version (up to date)'
              : `Server: ${lastResult.value} — ${latestKnown.value?.version ?? 'version unknown'}`
          log.add('ok', 'poll', `Poll succeeded. ${summary}`)
          return tell(`✓ ${summary}`)
        }
        circuit.fail()
        // A failed outcome doesn't always carry an error, so the last one known to the update
        // service is used, and a dash if there is none.
        const error = 'error' in outcome ? outcome.error : (lastError.value ?? '—')
        log.add('error', 'poll', `Poll failed. reason=${outcome.reason} error=${error}`)
        tell(`✗ Poll failed: ${lastError.value ?? outcome.reason}`)
      } catch (error) {
        circuit.fail()
        log.add('error', 'poll', `Poll threw: ${messageOf(error)}`)
        tell(`✗ ${messageOf(error)}`)
      }
    })
  }

  async function forceApply(): Promise<void> {
    if (isBlocked('apply')) return
    if (!ota.downloaded.value) {
      log.add('warn', 'apply', 'Blocked — no downloaded bundle to apply')
      return tell('✗ No downloaded bundle to apply.')
    }
    await alone('apply', async () => {
      const version = ota.latestKnown.value?.version ?? 'unknown'
      log.add('info', 'apply', `Applying bundle ${version} — app will reload`)
      try {
        const outcome = await withTimeout(ota.applyDownloadedNow(), APPLY_MS, 'apply')
        // No feedback is given on success, since the app is expected to reload at this point.
        if (outcome.ok) return log.add('ok', 'apply', 'Apply call returned ok — app should reload now')
        const reason = 'reason' in outcome ? outcome.reason : 'error'
        const error = 'error' in outcome ? outcome.error : ota.lastError.value
        log.add('error', 'apply', `Apply failed: reason=${reason} error=${error}`)
        tell(`✗ Apply failed: ${ota.lastError.value ?? reason}`)
      } catch (error) {
        log.add('error', 'apply', `Apply threw: ${messageOf(error)}`)
        tell(`✗ ${messageOf(error)}`)
      }
    })
  }

  const runSuite = () =>
    alone('suite', async () => {
      hasRunTests.value = true
      // Fresh rows take the place of the old ones, so that results of an earlier run are not
      // mistaken for those of this one.
      tests.value = pendingTests()
      // The suite gets the probe as it is now, which is null if the server has not been probed
      // yet.
      await runTests({ ota, circuit, probe: probe.value }, log, (at, row) => {
        // Positions start at 0 but this number starts at 1, which leaves 0 for a suite that has
        // never got to a test.
        runningTest.value = at + 1
        // The row is changed in place, which the screen notices because tests is a deep ref. With
        // a shallowRef like the ones above, nothing would be redrawn.
        Object.assign(tests.value[at]!, row)
      })
    })

  const runProbe = () => alone('probe', async () => void (probe.value = await probeServer(log)))
  const runAudit = () => alone('audit', async () => void (audit.value = await auditStorage(log)))

  function resetState(): void {
    // The second key is only tried once the first is gone, and success needs both. Just the stored
    // state is cleared, which is why the texts ask for a reload.
    if (removeKey(OTA_STATE_KEY) && removeKey(OTA_BANNER_KEY)) {
      log.add('ok', 'reset', 'Stored OTA state cleared — reload the app to start the update state afresh')
      return tell('OTA state cleared. Reload the app to reinitialise.')
    }
    log.add('error', 'reset', 'Clear failed: local storage is not available')
    tell('✗ Clear failed: local storage is not available')
  }

  followUpdateState(ota, log)
  onMounted(async () => {
    log.add('info', 'panel', 'OTA DevPanel mounted — running permission check')
    permissions.value = await checkPermissions()
  })
  onUnmounted(() => {
    // The countdown and the feedback timer would otherwise go on after the panel has closed.
    circuit.stop()
    clearTimeout(feedbackTimer)
  })

  // The copies are given a function rather than values, so that they read the refs when it is
  // called. Values taken here would still hold the empty probe and audit of the start.
  return {
    ota,
    log,
    circuit,
    busy,
    permissions,
    probe,
    audit,
    tests,
    hasRunTests,
    runningTest,
    feedback,
    forcePoll,
    forceApply,
    runSuite,
    runProbe,
    runAudit,
    ...createPanelCopies(ota, log, tell, () => ({
      circuit,
      serverProbe: probe.value,
      permMatrix: permissions.value,
      testSuite: tests.value,
      fsAudit: audit.value,
      log,
    })),
    resetState,
  }
}
