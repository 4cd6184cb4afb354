/*
 * Runs the diagnostic suites in table order and folds their probe results into verdicts, a run
 * record and a JSON report. A suite is a tuple whose last member yields test results;
 * runDiagnosticSuite adds timing, a verdict and a summary sentence, and turns a rejected run into
 * one failed result. runAllDiagnostics awaits a suite before it starts the next and hands its
 * result to an optional listener at once. The report takes its counts from the same suites it
 * lists, so the two agree.
 */
import * as device from './deviceSuites'
import { capabilities, environment, isPhone, platformName, sandbox } from './environmentSuites'
import { appLock } from './lockSuite'
import { fail, serializeError, type TestResult, type TestStatus } from './probe'

type Verdict = 'pass' | 'fail' | 'partial' | 'skip'

export interface SuiteResult {
  id: string
  title: string
  summary: string
  overall: Verdict
  durationMs: number
  tests: TestResult[]
}

export interface RunResult {
  startedAt: string
  finishedAt: string
  durationMs: number
  env: { platform: string; isNative: boolean; userAgent: string | null; timezone: string }
  suites: SuiteResult[]
}

type Suite = readonly [id: string, title: string, run: () => Promise<TestResult[]>]

export const DIAGNOSTIC_SUITES: readonly Suite[] = [
  ['env', 'Environment', environment],
  ['sandbox', 'Sandbox factory', sandbox],
  ['capabilities', 'Capability flags', capabilities],
  ['haptics', 'Haptics', device.haptics],
  ['network', 'Network plugin', device.network],
  ['biometric', 'Biometric / PIN', appLock],
  ['keepawake', 'Keep-awake', device.keepAwake],
  ['localnotifs', 'Local notifications', device.localNotifications],
  ['share', 'Share & filesystem', device.share],
  ['barcode', 'Barcode scanner', device.barcode],
  ['mlkit', 'On-device model installer', device.modelInstaller],
  ['bcbp', 'BCBP boarding-pass scan', device.boardingPass],
]

/**
 * Skipped tests never sway the outcome, and a failure is softened only by a pass or a warning
 * beside it. So fail + skip gives 'fail', fail + warn gives 'partial', pass + skip gives 'pass',
 * and an empty list gives 'skip'.
 */
export function suiteOverallStatus(tests: readonly Pick<TestResult, 'status'>[]): Verdict {
  const has = (status: TestStatus) => tests.some((test) => test.status === status)
  if (has('fail')) return has('pass') || has('warn') ? 'partial' : 'fail'
  if (has('warn')) return 'partial'
  return has('pass') ? 'pass' : 'skip'
}

/**
 * Warnings count as not passed: one pass, one warning and one failure read "1/3 probes passed; see
 * details."
 */
function summaryOf(overall: Verdict, tests: readonly TestResult[]): string {
  const passed = tests.filter(({ status }) => status === 'pass').length
  return {
    pass: `${tests.length} probe(s) passed.`,
    fail: 'Plugin is not functional in this environment.',
    skip: 'Skipped (not applicable on this device).',
    partial: `${passed}/${tests.length} probes passed; see details.`,
  }[overall]
}

const since = (begun: number) => Math.round(performance.now() - begun)

export async function runDiagnosticSuite([id, title, run]: Suite): Promise<SuiteResult> {
  const begun = performance.now()
  // A rejection becomes a single result with status 'fail', so the verdict below is 'fail' and the
  // suites after this one still run.
  const tests = await run().catch((error: unknown): TestResult[] => [
    {
      id: 'suite-init',
      name: 'Suite initialisation',
      ...fail(
        'The diagnostic suite itself crashed before running tests.',
        'Check the imports / module load for the plugin wrapper.',
      ),
      error: serializeError(error),
      durationMs: since(begun),
    },
  ])
  const overall = suiteOverallStatus(tests)
  return { id, title, summary: summaryOf(overall, tests), overall, durationMs: since(begun), tests }
}

/** Every suite, one after the other, so that no probe disturbs another. */
export async function runAllDiagnostics(tell?: (suite: SuiteResult) => void): Promise<RunResult> {
  // The ISO stamps are for reading; the duration comes from performance.now(), which a change of
  // the device clock doesn't disturb.
  const startedAt = new Date().toISOString()
  const begun = performance.now()
  const suites: SuiteResult[] = []
  for (const suite of DIAGNOSTIC_SUITES) {
    const result = await runDiagnosticSuite(suite)
    suites.push(result)
    try {
      tell?.(result)
    } catch {
      // Whoever looks on must not end the run.
    }
  }
  return {
    startedAt,
    finishedAt: new Date().toISOString(),
    durationMs: since(begun),
    env: {
      platform: platformName(),
      isNative: isPhone(),
      userAgent: navigator.userAgent ?? null,
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    },
    suites,
  }
}

export function countByStatus(suites: readonly SuiteResult[]): Record<TestStatus, number> {
  const counts = { pass: 0, warn: 0, fail: 0, skip: 0 }
  // Starting from zeros keeps a status that no test had in the report as 0.
  for (const { status } of suites.flatMap(({ tests }) => tests)) counts[status] += 1
  return counts
}

/** What support staff want to see, whatever is filtered on the screen. */
export const diagnosticReport = ({ finishedAt, startedAt, durationMs, env, suites }: RunResult): string =>
  JSON.stringify(
    {
      generatedAt: finishedAt || startedAt,
      durationMs,
      env,
      counts: countByStatus(suites),
      suites,
    },
    null,
    2,
  )
