import { messageOf } from '@/core/errors'
import { withTimeout } from '@/core/timeLimit'

export type TestStatus = 'pass' | 'fail' | 'warn' | 'skip'

export interface TestResult {
  id: string
  name: string
  status: TestStatus
  detail: string
  hint?: string
  error: { name: string; message: string; stack: string | null } | null
  durationMs: number
}

/** What a check found. */
export type Verdict = Pick<TestResult, 'status' | 'detail' | 'hint'>

const verdict =
  (status: TestStatus) =>
  (detail: string, hint?: string): Verdict => ({ status, detail, hint })

export const pass = verdict('pass')
export const fail = verdict('fail')
export const warn = verdict('warn')
export const skip = verdict('skip')

const LOAD_MS = 6000
const CALL_MS = 4000
const STACK_LINES = 8

export const withDiagnosticTimeout = <Answer>(
  label: string,
  operation: () => Answer | Promise<Answer>,
  limitMs = LOAD_MS,
): Promise<Answer> =>
  withTimeout(
    Promise.resolve().then(() => operation()),
    limitMs,
    label,
  )

/** One harmless call of a device service, which must answer soon. */
export const call = <Answer>(label: string, operation: () => Answer | Promise<Answer>, limitMs = CALL_MS) =>
  withDiagnosticTimeout(label, operation, limitMs)

export function serializeError(error: unknown): NonNullable<TestResult['error']> {
  const { name, stack } = (error ?? {}) as Partial<Error>
  return {
    name: name || 'Error',
    message: messageOf(error),
    stack: stack?.split('\n').slice(0, STACK_LINES).join('\n') ?? null,
  }
}

export interface Probe {
  id: string
  name: string
  check: () => Verdict | Promise<Verdict>
  /** Said when the check throws or takes too long. */
  otherwise?: string
  hint?: string
}

async function runProbe({ id, name, check, otherwise = 'Threw.', hint }: Probe): Promise<TestResult> {
  const begun = performance.now()
  const ended = (found: Verdict, error: TestResult['error'] = null): TestResult => ({
    id,
    name,
    ...found,
    error,
    durationMs: Math.round(performance.now() - begun),
  })
  try {
    return ended(await check())
  } catch (error) {
    return ended(fail(otherwise, hint), serializeError(error))
  }
}

export async function runProbes(probes: readonly Probe[]): Promise<TestResult[]> {
  const results: TestResult[] = []
  for (const probe of probes) results.push(await runProbe(probe))
  return results
}

interface Loading<Module> {
  id?: string
  name?: string
  load: () => Promise<Module>
  /** The operation without which the rest makes no sense. */
  needs: keyof Module & string
  /** All that it offers. */
  offers: string
  /** Said when it lacks that operation, and when it does not load at all. */
  lacking?: string
  otherwise?: string
}

/** Loads a module of the application, then looks into it; without the module there is nothing more to see. */
export async function probeModule<Module extends object>(
  {
    id = 'wrapper-import',
    name = 'Wrapper imports',
    load,
    needs,
    offers,
    lacking = 'Wrapper missing exports.',
    otherwise = 'Could not import.',
  }: Loading<Module>,
  probes: (module: Module) => readonly Probe[],
): Promise<TestResult[]> {
  let module: Module | undefined
  const loaded = await runProbe({
    id,
    name,
    async check() {
      module = await withDiagnosticTimeout('import', load)
      return module[needs] ? pass(`${offers} exported.`) : fail(lacking)
    },
    otherwise,
  })
  return module ? [loaded, ...(await runProbes(probes(module)))] : [loaded]
}

/** For operations that only have to answer yes or no. */
export const answersYesOrNo = (
  id: string,
  name: string,
  label: string,
  operation: () => boolean | Promise<boolean>,
): Probe => ({
  id,
  name,
  async check() {
    const answer: unknown = await call(label, operation)
    return typeof answer === 'boolean' ? pass(`${label}=${answer}`) : fail(`${label} returned non-boolean.`)
  },
  otherwise: `${label} threw.`,
})
