/*
 * Gathers the panel's knowledge into one JSON text with a file name, and flattens the update state
 * into text rows. Both go by the same field list, but differ in form: the report keeps numbers and
 * objects as they are, while `rawState` makes strings for display and for the state copy.
 * Everything is read at the moment of the call.
 */
import { deployment } from '@/core/deployment'
import { readJson } from '@/core/storage'
import { recordOf } from '@/services/updates/updateAnswers'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import { OTA_STATE_KEY } from '@/services/updates/updateState'
import type { CircuitBreaker } from './circuitBreaker'
import type { EventLog } from './eventLog'
import type { ServerProbe } from './healthProbe'
import type { Permission } from './updatePermissions'
import type { AuditRow } from './storageAudit'
import type { TestRow } from './testSuite'

type Ota = ReturnType<typeof useOtaUpdate>

const EXPORTED_LINES = 100

/**
 * The order here is the order of the rows and of the JSON keys. `as const` lets the compiler check
 * each name against the update service.
 */
const STATE_FIELDS = [
  'isNative',
  'pluginReady',
  'currentBundle',
  'latestKnown',
  'downloadPct',
  'isChecking',
  'isDownloading',
  'isApplying',
  'lastResult',
  'lastError',
  'lastCheckAt',
  'updateAvailable',
  'downloaded',
  'pluginVersion',
  'channel',
  'deviceId',
] as const

const stateOf = (ota: Ota) => Object.fromEntries(STATE_FIELDS.map((field) => [field, ota[field].value]))

/**
 * `circuit` and `log` are the live objects, read when the report is built; the others are results
 * already at hand, null where that step has not run.
 */
export interface PanelFindings {
  circuit: CircuitBreaker
  serverProbe: ServerProbe | null
  permMatrix: readonly Permission[]
  testSuite: readonly TestRow[]
  fsAudit: readonly AuditRow[] | null
  log: EventLog
}

/** All that the panel knows, for whoever looks after the updates. */
export function buildPanelReport(ota: Ota, findings: PanelFindings, now = new Date()) {
  // `secondsLeft` stays out; it can be worked out from `openedAt` and `exportedAt`.
  const { failures, open, openedAt } = findings.circuit.state
  const report = {
    exportedAt: now.toISOString(),
    appId: 'zu.duv.edudoveva (or .training)',
    updateServer: deployment.updateServer,
    ota: stateOf(ota),
    circuit: { failures, open, openedAt },
    serverProbe: findings.serverProbe,
    permMatrix: findings.permMatrix.map(({ label, ok, note }) => ({ label, ok, note })),
    testSuite: findings.testSuite.map(({ id, name, status, detail, error, durationMs }) => ({
      id,
      name,
      status,
      detail,
      error,
      durationMs,
    })),
    fsAudit: findings.fsAudit,
    eventLog: findings.log.entries.value.slice(-EXPORTED_LINES),
    localStorage: readJson(OTA_STATE_KEY),
  }
  // Cuts the time to whole seconds and replaces the colons, which some file systems refuse:
  // 12:34:56.789Z becomes 12-34-56. Two reports within one second get the same name.
  return {
    name: `ota-diagnostics-${report.exportedAt.slice(0, 19).replaceAll(':', '-')}.json`,
    text: JSON.stringify(report, null, 2),
  }
}

/**
 * The two fields that hold objects, with the parts to show; as plain strings they would read
 * "[object Object]".
 */
const PARTS = {
  currentBundle: ['version', 'status'],
  latestKnown: ['version', 'url', 'checksum', 'breaking'],
} as const

/** The update state, one value a row. */
export const rawState = (ota: Ota): [key: string, value: string][] =>
  STATE_FIELDS.flatMap((field) => {
    const value: unknown = ota[field].value
    // A single value makes one row: a `downloadPct` of 42 gives '42%', and undefined becomes
    // 'null' like null itself.
    if (field !== 'currentBundle' && field !== 'latestKnown')
      return [[field, field === 'downloadPct' ? `${value}%` : String(value ?? null)]]
    // One row for each part, so `latestKnown` makes four rows such as 'latestKnown.version', and a
    // missing part reads 'null'.
    return PARTS[field].map((part): [string, string] => [
      `${field}.${part}`,
      String(recordOf(value)[part] ?? null),
    ])
  })
