/*
 * Defines ten checks of the update path and runs them in order, reporting through `show` and the
 * log. A check receives the shared context and returns a verdict, or throws, which counts as a
 * failure. `runTests` turns either into a row update and a log line, then sums up. `pendingTests`
 * makes the blank rows in the same order, so an index given to `show` fits the row at that place.
 * Some checks build on earlier ones, so the order matters.
 */
import { messageOf } from '@/core/errors'
import { readText } from '@/core/storage'
import { withTimeout } from '@/core/timeLimit'
import { isNative, loadService } from '@/plugins/platform'
import { recordOf } from '@/services/updates/updateAnswers'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import { updateServerHost } from '@/services/updates/updateServer'
import { OTA_STATE_KEY } from '@/services/updates/updateState'
import type { CircuitBreaker } from './circuitBreaker'
import type { EventLog, LogLevel } from './eventLog'
import { askUpdateServer, HEALTH_PATH, jsonOf, readHealth, type ServerProbe } from './healthProbe'

export type TestStatus = 'pending' | 'running' | 'pass' | 'fail' | 'skip'

/**
 * One line of the results. `detail`, `error` and `durationMs` are null until the test has run.
 */
export interface TestRow {
  id: string
  name: string
  description: string
  status: TestStatus
  detail: string | null
  error: string | null
  durationMs: number | null
}

/**
 * What the tests share. `ota` and `circuit` are live and are changed by the tests; `probe` is the
 * last probe's result, or null when none was made.
 */
export interface TestContext {
  ota: ReturnType<typeof useOtaUpdate>
  circuit: CircuitBreaker
  probe: ServerProbe | null
}

/**
 * What a test says of itself. A test may fill in `error` without asking whether it passed, because
 * the runner drops it unless the test failed. `line` is for the log, where the runner puts the
 * test's number in front.
 */
interface Verdict {
  passed: boolean | 'skip'
  detail: string
  /** Shown when it did not pass. */
  error?: string
  line: string
  /** For a failure that may be nobody's fault. */
  level?: LogLevel
}

/**
 * The fixed part of a row plus the work. `run` may throw for an unexpected end; the runner catches
 * it.
 */
interface Test extends Pick<TestRow, 'id' | 'name' | 'description'> {
  run: (context: TestContext) => Promise<Verdict>
  /** Its time says something. */
  timed?: boolean
}

/**
 * Limits in milliseconds: for one request, for loading the plugin and for a whole update check.
 */
const REQUEST_MS = 6000
const LOAD_MS = 3000
const CHECK_MS = 10_000

const since = (begun: number) => Math.round(performance.now() - begun)
/**
 * Reads the body without looking at the HTTP status, so an error answer with a JSON body is judged
 * by its fields.
 */
const health = async (label: string) =>
  readHealth(jsonOf(await askUpdateServer(HEALTH_PATH, label, REQUEST_MS)))

/**
 * The order is part of the tests: 'persist' reads what the check in 'poll' has stored, and
 * 'circuit' sees the breaker as 'poll' left it. The log numbers go by position, while the names
 * carry their number as text, so moving a test means changing both.
 */
const TESTS: readonly Test[] = [
  {
    id: 'net',
    name: '1 — Network reachability',
    description: `Device can reach ${updateServerHost() || 'the update server'} over HTTPS`,
    timed: true,
    // Only asks whether something answers, hence HEAD and no look at the body. A 404 passes, since
    // the server was reached; a 503 fails.
    async run() {
      const begun = performance.now()
      const { status } = await askUpdateServer(HEALTH_PATH, 'network', REQUEST_MS, { method: 'HEAD' })
      return {
        passed: status < 500,
        detail: `HTTP ${status}`,
        error: `Unexpected status ${status}`,
        line: `network: HTTP ${status} in ${since(begun)}ms`,
      }
    },
  },
  {
    id: 'health',
    name: '2 — Server health shape',
    description: 'healthz returns 200 + status=ok + bundles.active field present',
    timed: true,
    // Needs both the server's own 'ok' and the expected fields; a missing disk figure alone does
    // not fail it, as `shapeOk` leaves that out.
    async run() {
      const { status, bundlesActive, dbOk, shapeOk } = await health('health')
      const detail = `status=${status} bundles.active=${bundlesActive ?? 'MISSING'} db.ok=${dbOk}`
      return {
        passed: status === 'ok' && shapeOk,
        detail,
        error: "bundles field missing — deploy the update server's hardening change (Item 1)",
        line: `health shape: ${detail}`,
        level: 'warn',
      }
    },
  },
  {
    id: 'auth',
    name: '3 — Bearer auth enforcement',
    description: 'GET /admin/apps without token returns 401 missing_bearer',
    timed: true,
    // Here the refusal is the success: the request carries no token, so a 200 fails the test. An
    // answer without a body makes `jsonOf` throw, which fails it too.
    async run() {
      const answer = await askUpdateServer('/api/v1/admin/apps', 'auth', REQUEST_MS)
      const { reason } = jsonOf(answer)
      return {
        passed: answer.status === 401 && reason === 'missing_bearer',
        detail: `HTTP ${answer.status} reason=${reason}`,
        error: `Expected 401 missing_bearer, got ${answer.status} ${reason}`,
        line: `auth: HTTP ${answer.status} reason=${reason}`,
      }
    },
  },
  {
    id: 'native',
    name: '4 — Native platform detected',
    description: 'The native bridge must report a native platform',
    // In the browser this fails, but is logged as a warning, as a preview there is a normal way to
    // run.
    async run() {
      const native = isNative()
      return {
        passed: native,
        detail: native
          ? 'The native bridge reports a native platform'
          : 'Running in web preview — OTA is a no-op here',
        error: 'Must run on a physical device with the native APK',
        line: `native: ${native}`,
        level: 'warn',
      }
    },
  },
  {
    id: 'plugin',
    name: '5 — Plugin imported & ready',
    description: 'The updater plugin must be importable, and pluginReady true on a phone',
    timed: true,
    async run({ ota }) {
      // A failed or slow load becomes null, so the test can report `importable=false` with its
      // details instead of just throwing.
      const module = await withTimeout(loadService('updater'), LOAD_MS, 'plugin').catch(() => null)
      const importable = Boolean(module?.CapacitorUpdater)
      const ready = ota.pluginReady.value
      const native = isNative()
      // On a phone the plugin must also be ready; in the browser it is enough that it can be
      // loaded.
      return {
        passed: importable && (ready || !native),
        detail: `importable=${importable} pluginReady=${ready} native=${native}`,
        error: native ? 'Plugin imported but pluginReady=false — init() may have failed' : undefined,
        line: `plugin: importable=${importable} ready=${ready}`,
        level: importable ? 'ok' : 'error',
      }
    },
  },
  {
    id: 'bundle',
    name: '6 — Active bundle on server',
    description: 'healthz bundles.active ≥ 1 (at least one bundle has been published)',
    // Uses the earlier probe when there is one and saves a request. A probe that ended in an error
    // gives null and fails the test without asking again; only without a probe is the server asked
    // here.
    async run({ probe }) {
      const found = probe ? ('bundlesActive' in probe ? probe.bundlesActive : null) : await publishedBundles()
      // Anything but a number counts as unknown, so text such as "3" fails just as 0 does.
      const count = typeof found === 'number' ? found : null
      return {
        passed: count !== null && count >= 1,
        detail: `bundles.active=${count}`,
        error: "No active bundles — publish one with the updater's bundle upload command",
        line: `bundle: active=${count}`,
        level: 'warn',
      }
    },
  },
  {
    id: 'poll',
    name: '7 — checkNow() completes <10s',
    description: 'ota.checkNow() returns within 10s with ok=true or ok=false+unsupported',
    timed: true,
    // Runs a real update check, so it changes the state of the update service and of the breaker.
    async run({ ota, circuit }) {
      const begun = performance.now()
      // Only a throw or a timeout counts against the breaker. The error is thrown on so that the
      // runner records the failure.
      const outcome = await withTimeout(ota.checkNow(), CHECK_MS, 'checkNow').catch((error: unknown) => {
        circuit.fail()
        throw error
      })
      // An answer of `ok=false` moves the breaker neither way: it adds no failure and does not
      // clear the count.
      if (outcome.ok) circuit.succeed()
      const { lastResult, lastError } = ota
      // Null after a success, and the detail then shows `lastResult` instead. 'unsupported' passes
      // as well, being the expected answer off the phone.
      const reason = outcome.ok ? null : outcome.reason
      // Not each refusal brings its own error, so the service's last one stands in.
      const error = 'error' in outcome ? outcome.error : lastError.value
      return {
        passed: outcome.ok || reason === 'unsupported',
        detail: `ok=${outcome.ok} reason=${reason ?? lastResult.value} in ${since(begun)}ms`,
        error: `checkNow returned ok=false: ${error}`,
        line: `poll: ok=${outcome.ok} result=${lastResult.value} in ${since(begun)}ms`,
      }
    },
  },
  {
    id: 'web',
    name: '8 — Web-preview returns unsupported',
    description: 'Off the native shell checkNow must answer ok=false with reason=unsupported',
    // The counterpart to the test before it: there 'unsupported' is allowed, here it is the one
    // answer that passes. On a phone the path cannot be reached, so the test is skipped and not
    // failed.
    async run({ ota }) {
      if (isNative())
        return {
          passed: 'skip',
          detail: 'Running on native — cannot test web-only path here',
          line: 'skipped (native device)',
        }
      const outcome = await ota.checkNow()
      const told = `ok=${outcome.ok} reason=${outcome.ok ? null : outcome.reason}`
      return {
        passed: !outcome.ok && outcome.reason === 'unsupported',
        detail: told,
        error: `Expected ok=false reason=unsupported, got ${told}`,
        line: `web: ${told}`,
      }
    },
  },
  {
    id: 'persist',
    name: '9 — OTA state persists to storage',
    description: `After checkNow the stored record ${OTA_STATE_KEY} holds lastCheckAt`,
    // Reads storage directly, because the refs would look right even if nothing had been written.
    async run() {
      // With nothing stored, 'null' is parsed instead, so that case takes the same way and ends as
      // a plain failure. Broken JSON throws and is recorded by the runner.
      const stored = recordOf(JSON.parse(readText(OTA_STATE_KEY) ?? 'null'))
      const version = recordOf(stored.currentBundle).version ?? null
      const passed = Boolean(stored.lastCheckAt)
      return {
        passed,
        detail: passed
          ? `lastCheckAt=${stored.lastCheckAt} currentBundle=${version}`
          : `${OTA_STATE_KEY} missing or has no lastCheckAt`,
        error: 'OTA state was not persisted — safeStorage.write may be failing',
        line: `persist: ok=${passed} lastCheckAt=${stored.lastCheckAt}`,
      }
    },
  },
  {
    id: 'circuit',
    name: '10 — Circuit breaker closes clean',
    description: 'circuit.failures is 0 after a successful poll (circuit self-heals)',
    async run({ circuit }) {
      const { open, failures } = circuit.state
      return {
        passed: !open,
        detail: `open=${open} failures=${failures}`,
        error: `Circuit is still open with ${failures} failures — poll is being blocked`,
        line: `circuit: open=${open} failures=${failures}`,
        level: 'warn',
      }
    },
  },
]

/**
 * Looks first under `checks.bundles` and, if there is no value, under a `bundles` field at the top
 * of the body. A 0 in the first place is kept, since `??` passes over only null and undefined.
 */
async function publishedBundles(): Promise<unknown> {
  const body = jsonOf(await askUpdateServer(HEALTH_PATH, 'bundle', REQUEST_MS))
  return readHealth(body).bundlesActive ?? recordOf(body.bundles).active
}

/**
 * Makes new rows at each call, so the caller may change them without touching the definitions.
 */
export const pendingTests = (): TestRow[] =>
  TESTS.map(({ id, name, description }) => ({
    id,
    name,
    description,
    status: 'pending',
    detail: null,
    error: null,
    durationMs: null,
  }))

/** Runs the tests one after the other; `show` gets each row when its test begins and when it ends. */
export async function runTests(
  context: TestContext,
  log: EventLog,
  show: (at: number, row: Partial<TestRow>) => void,
): Promise<void> {
  log.add('info', 'suite', '──── Automated test suite started ────')
  const counts = { pass: 0, fail: 0, skip: 0 }
  // Waits for each test before the next begins; run together, 'persist' could read storage before
  // 'poll' had written it.
  for (const [at, test] of TESTS.entries()) {
    // Hands over the status alone. Rows from an earlier run therefore have to be replaced with
    // `pendingTests` first, or their old details stay beside 'running'.
    show(at, { status: 'running' })
    const begun = performance.now()
    const number = `T${at + 1}`
    let status: keyof typeof counts
    try {
      // A failure is logged as an error unless the test names a milder level.
      const { passed, detail, error = null, line, level = 'error' } = await test.run(context)
      // 'skip' has to be asked for first: as a non-empty string it is truthy and would otherwise
      // count as a pass.
      status = passed === 'skip' ? 'skip' : passed ? 'pass' : 'fail'
      log.add({ skip: 'info', pass: 'ok', fail: level }[status] as LogLevel, 'suite', `${number} ${line}`)
      // The error is cleared unless the test failed, as many tests supply its text in any case. An
      // untimed test gets 0, which sets it apart from the null of one that has not run.
      show(at, {
        status,
        detail,
        error: status === 'fail' ? error : null,
        durationMs: test.timed ? since(begun) : 0,
      })
    } catch (error) {
      // A test that throws is a failure like any other, and the loop goes on with the next. No
      // `detail` is sent, since there is no verdict to take it from.
      status = 'fail'
      log.add('error', 'suite', `${number} threw: ${messageOf(error)}`)
      show(at, { status, error: messageOf(error), durationMs: test.timed ? since(begun) : 0 })
    }
    counts[status] += 1
  }
  const { pass, fail, skip } = counts
  // One failure makes the closing line an error; skipped tests do not. So 9 passed and 1 skipped
  // still ends as 'ok'.
  log.add(
    fail ? 'error' : 'ok',
    'suite',
    `──── Suite complete: ${pass} pass · ${fail} fail · ${skip} skip ────`,
  )
}
