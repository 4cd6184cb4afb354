import { messageOf } from '@/core/errors'
import { CAPABILITY_KEYS, isEnabled, type CapabilityKey } from './capabilities'
import { isNative } from './platform'

const FAILURES_BEFORE_PAUSE = 10
const PAUSE_MS = 10 * 60_000

export interface SandboxOptions<Module> {
  /** Names the service in log lines. */
  name: string
  importer: () => Promise<Module | null | undefined> | Module | null | undefined
  /** The switch that must be on. */
  settingsKey?: CapabilityKey
  /** Whether the service works only inside the native shell on a phone; it does unless told otherwise. */
  requiresNative?: boolean
  /** Whether the accelerators' master switch and the download freeze govern it too. */
  tavrin?: boolean
}

export interface CallOptions<Result> {
  requireNative?: boolean
  /** What the caller gets whenever the service gives no result. */
  fallback?: Result
  /** Skips the test of the switches, and only that. */
  bypassGate?: boolean
}

export interface PluginSandbox<Module> {
  readonly name: string
  run<Result>(
    operation: (module: Module) => Result | Promise<Result>,
    options: CallOptions<Result> & { fallback: Result },
  ): Promise<Result>
  run<Result>(
    operation: (module: Module) => Result | Promise<Result>,
    options?: CallOptions<Result>,
  ): Promise<Result | undefined>
  isAvailable(): Promise<boolean>
  isNativeSupported(): Promise<boolean>
  breakerState(): { tripped: boolean; resumesAt: number | null }
}

/**
 * The single road to a device service. It loads the service at its first use, pauses it after ten failures
 * without a success in between, and turns every failure into the caller's fallback.
 */
export function makePluginSandbox<Module>({
  name,
  importer,
  settingsKey,
  requiresNative = true,
  tavrin = false,
}: SandboxOptions<Module>): PluginSandbox<Module> {
  const log = (text: string, ...details: unknown[]) => console.debug(`[plugin:${name}] ${text}`, ...details)

  let platformAnswer: Promise<boolean> | undefined
  let loading: Promise<Module | null> | undefined
  let failures = 0
  let resumesAt = 0

  async function probePlatform(): Promise<boolean> {
    try {
      return isNative()
    } catch (error) {
      log('platform probe failed:', messageOf(error))
      return false
    }
  }

  async function load(): Promise<Module | null> {
    try {
      const module = await importer()
      if (!module) throw new Error('empty module')
      return module
    } catch (error) {
      log('import failed:', messageOf(error))
      return null
    }
  }

  const isNativeSupported = () => (platformAnswer ??= probePlatform())
  const loadOnce = () => (loading ??= load())
  const isPaused = () => Date.now() < resumesAt

  function isGateOpen(): boolean {
    const { TAVRIN_MASTER, TAVRIN_FROZEN } = CAPABILITY_KEYS
    if (tavrin && (!isEnabled(TAVRIN_MASTER) || isEnabled(TAVRIN_FROZEN))) return false
    return !settingsKey || Boolean(isEnabled(settingsKey))
  }

  function countFailure(): void {
    failures += 1
    if (failures < FAILURES_BEFORE_PAUSE) return
    failures = 0
    resumesAt = Date.now() + PAUSE_MS
    log('circuit breaker tripped — cooldown 10m')
  }

  async function run<Result>(
    operation: (module: Module) => Result | Promise<Result>,
    { requireNative = requiresNative, fallback, bypassGate = false }: CallOptions<Result> = {},
  ): Promise<Result | undefined> {
    if (!bypassGate && !isGateOpen()) return fallback
    if (isPaused()) return fallback
    if (requireNative && !(await isNativeSupported())) return fallback
    const module = await loadOnce()
    if (!module) return fallback
    try {
      const result = await operation(module)
      failures = 0
      return result
    } catch (error) {
      countFailure()
      log('call failed:', messageOf(error))
      return fallback
    }
  }

  return {
    name,
    run: run as PluginSandbox<Module>['run'],
    isNativeSupported,
    isAvailable: async () =>
      isGateOpen() && (!requiresNative || (await isNativeSupported())) && (await loadOnce()) !== null,
    breakerState: () => ({ tripped: isPaused(), resumesAt: resumesAt || null }),
  }
}
