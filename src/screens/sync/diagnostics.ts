/*
 * Examines the session, the local database, the server and the sync fields of stored records, and
 * reports a status with a sentence for each. A table pairs every check with the finding to give if
 * it throws, and the generator walks through it in order, so one broken check neither hides nor
 * stops the others. A finding may bring a fix along, which the checks never run themselves: it is
 * up to the caller to do so. The record checks only look at what is on the device and need no
 * connection.
 */
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { serverBase } from '@/core/deployment'
import { messageOf } from '@/core/errors'
import { refusal, requestJson } from '@/core/http'
import { nowTimestamp } from '@/core/recordTime'
import { probe as probeDatabase } from '@/db/connection'
import { keepFinding } from '@/db/findings'
import { dbCountByIndex, dbGet, dbGetAll, dbGetByIndex, dbGetMany } from '@/db/operations'
import type { SyncFields } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { SYNC_CENTER_STORES } from '@/sync/manual/centerStores'
import { isQuarantined } from '@/sync/manual/statistics'
import { patchRecord } from '@/sync/recordState'

/* Self-tests of the way from a stored record to the server. */

export type CheckStatus = 'ok' | 'warn' | 'fail'

interface Finding {
  status: CheckStatus
  detail: string
  fix?: { label: string; done: string; run: () => Promise<void> }
}

export interface CheckResult extends Finding {
  id: string
  title: string
}

interface Check {
  title: string
  run: (isOnline: boolean) => Promise<Finding>
  /** What it means when the check itself fails. */
  broken: (message: string) => Finding
}

const ok = (detail: string): Finding => ({ status: 'ok', detail })
const warn = (detail: string): Finding => ({ status: 'warn', detail })
const fail = (detail: string): Finding => ({ status: 'fail', detail })
/**
 * A scan that breaks off proves nothing about the records, so it warns and does not fail.
 */
const scanFailed = (message: string) => warn(`Scan failed: ${message}`)

/** The version of the database on this device, or null when it can't be read. */
const readDbVersion = async (): Promise<number | null> => (await probeDatabase()).version || null

async function checkSession(): Promise<Finding> {
  const { id, username, role_key } = readSignedInUser()
  if (!id) return fail('No AUTH_DATA in sessionStorage — please log in again.')
  return ok(`User ${username || id} (${role_key})`)
}

async function checkDatabase(): Promise<Finding> {
  // The count is not used. What matters is that the database answers; if it can't, the error
  // becomes the finding of this check.
  await dbCountByIndex(STORES.PRIMARY_SCREENINGS, 'sync_status', 'SYNCED')
  return ok(`Read/write OK against ${APP_CONFIG.DB_NAME}.`)
}

export function judgeSchema(version: number | null): Finding {
  const expected = APP_CONFIG.MIN_SCHEMA_VERSION
  // An unreadable version is kept apart from an old one, because only the latter is known to need
  // a reload.
  if (version === null) return warn('Could not read DB version.')
  if (version >= expected) return ok(`DB is at v${version} · app expects ≥ v${expected}.`)
  return fail(
    `DB is at v${version}; app expects ≥ v${expected}. Reload the app to trigger the IndexedDB upgrade.`,
  )
}

async function checkServer(isOnline: boolean): Promise<Finding> {
  if (!isOnline) return warn('Device is offline — skipping server check.')
  // Without a user the id is sent as 0, so that the server can still be tried when nobody is
  // signed in.
  const result = await requestJson('/home/summary', {
    query: { user_id: readSignedInUser().id ?? 0 },
    timeoutMs: 4000,
  })
  // A failure means that no answer came at all. An answer with a bad status, or one that amounts
  // to a refusal, only warns further down, as the server was at least reached.
  if (result.failure)
    return fail(
      `Could not reach ${serverBase()}: ${result.failure === 'timeout' ? 'timeout' : 'network error'}`,
    )
  // The log-in page of a public network answers 200 too.
  if (!result.ok || refusal(result)) return warn(`HTTP ${result.status} · server responded but not OK`)
  return ok(`HTTP ${result.status} · ${serverBase()}`)
}

async function checkParents(): Promise<Finding> {
  const parents = (await dbGetAll(STORES.ALERT_FOLLOWUPS))
    .map((followup) => followup.alert_client_uuid)
    .filter(Boolean)
    .map(String)
  // Each alert is looked up once, however many follow-ups name it.
  const distinct = [...new Set(parents)]
  const alerts = await dbGetMany(STORES.ALERTS, distinct)
  // The alerts are matched to the keys by position, so distinct must stay in the order in which it
  // was passed to dbGetMany.
  const missing = new Set(distinct.filter((_, at) => !alerts[at]))
  // Follow-ups are counted here and not alerts: two that name the same missing alert make 2.
  const orphans = parents.filter((parent) => missing.has(parent)).length
  if (!orphans) return ok('No orphan follow-ups detected.')
  return warn(
    `${orphans} follow-up(s) reference an alert that isn't in IndexedDB. ` +
      'They will stay UNSYNCED until the parent alert arrives.',
  )
}

async function checkQuarantine(): Promise<Finding> {
  // Stores without a push are left out. Of the rest, the index gives the failed records and
  // isQuarantined picks from those.
  const stores = SYNC_CENTER_STORES.filter(({ push }) => push)
  const failed = await Promise.all(stores.map(({ key }) => dbGetByIndex(key, 'sync_status', 'FAILED')))
  const count = failed.flat().filter(isQuarantined).length
  return count ? warn(`${count} quarantined record(s).`) : ok('Zero quarantined records.')
}

async function checkKeys(): Promise<Finding> {
  // Nothing is stored without a key, but an empty text is one.
  const found = await Promise.all(SYNC_CENTER_STORES.map(({ key }) => dbGet(key, '')))
  // A key occurs once in a store, so each store can add at most one to this count.
  const count = found.filter((record) => record?.sync_status === 'UNSYNCED').length
  if (!count) return ok('Every UNSYNCED record carries a client_uuid.')
  return fail(`${count} record(s) missing client_uuid — manual cleanup required.`)
}

/**
 * Either of the two id fields is enough to count as known to the server.
 */
const isSyncedWithoutId = ({ sync_status, id, server_id }: SyncFields) =>
  sync_status === 'SYNCED' && !id && !server_id

/**
 * Only stores whose records are given an id by the server can lack one. The same searches serve
 * the count and the repair, so both go by one rule; null stands for a record that is no finding.
 */
const withoutServerId = SYNC_CENTER_STORES.filter(({ givesId }) => givesId).map(({ key }) => ({
  store: key,
  find: keepFinding(key, (record) => isSyncedWithoutId(record) || null),
}))

async function requeueWithoutServerId(): Promise<void> {
  for (const { store, find } of withoutServerId)
    for (const key of (await find()).found.keys())
      await patchRecord(store, String(key), null, (stored) =>
        isSyncedWithoutId(stored)
          ? {
              ...stored,
              sync_status: 'UNSYNCED',
              record_version: nextVersion(stored),
              updated_at: nowTimestamp(),
            }
          : stored,
      )
}

async function checkServerIds(): Promise<Finding> {
  let count = 0
  // The stores are searched one after another and their findings added up; a single one is enough
  // to offer the repair.
  for (const { find } of withoutServerId) count += (await find()).found.size
  if (!count) return ok('Every SYNCED record carries a server id.')
  return {
    ...warn(`${count} record(s) are marked SYNCED but have no server id. They will be retried on next sync.`),
    fix: {
      label: 'Re-queue',
      done: 'Stuck-SYNCED records flipped to UNSYNCED',
      run: requeueWithoutServerId,
    },
  }
}

/**
 * The order here is the order of the results. Each broken entry decides how serious an error in
 * its check is: failing for session, database and server, a warning for the others.
 */
const CHECKS: readonly Check[] = [
  { title: 'Authenticated session', run: checkSession, broken: fail },
  {
    title: 'IndexedDB connectivity',
    run: checkDatabase,
    broken: (message) => fail(`IndexedDB error: ${message}`),
  },
  {
    title: 'Schema version',
    run: async () => judgeSchema(await readDbVersion()),
    // An error while reading the version is treated like a version that can't be read, and its
    // message is dropped.
    broken: () => judgeSchema(null),
  },
  { title: 'Server reachability', run: checkServer, broken: fail },
  { title: 'Parent-child coherence', run: checkParents, broken: scanFailed },
  { title: 'Quarantine status', run: checkQuarantine, broken: scanFailed },
  { title: 'Idempotency keys present', run: checkKeys, broken: scanFailed },
  { title: 'Sync-state coherence', run: checkServerIds, broken: scanFailed },
]

/** Runs one check after another and gives each result as soon as it is known. */
export async function* diagnose(isOnline: boolean): AsyncGenerator<CheckResult> {
  // The next check starts only when the caller asks for the next result, so a caller that stops
  // early also spares the remaining checks.
  for (const { title, run, broken } of CHECKS) {
    // The checks are async, so whatever they throw arrives as a rejection and is caught here.
    // Uncaught, it would end the generator and the later checks would never run.
    const finding = await run(isOnline).catch((error: unknown) => broken(messageOf(error)))
    yield { id: title, title, ...finding }
  }
}
