import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { nowTimestamp } from '@/core/recordTime'
import { readText, writeText } from '@/core/storage'
import { plural } from '@/core/text'
import { dbGet } from '@/db/operations'
import { nextVersion } from '@/db/recordVersion'
import { flushAlertOutbox } from '../alerts/alertOutbox'
import { patchRecord, startedAfresh } from '../recordState'
import { SYNC_CENTER_STORES, type CenterStore, type CenterStoreName } from './centerStores'
import type { PushResult, Sender } from './pushes'
import { scopeOf } from './centerScope'
import type { FailedRecord } from './statistics'

export interface Progress {
  current: number
  total: number
  /** The store whose record is being sent. */
  label: string
}
type Follow = (progress: Progress) => void

export interface RunOutcome {
  level: 'ok' | 'warn' | 'err'
  title: string
  desc?: string
}

interface Waiting {
  store: CenterStore
  client_uuid: string
}

const LAST_SYNC_KEY = 'poe_last_sync'
export const readLastSync = (): string | null => readText(LAST_SYNC_KEY)

const pushRecord = async (
  store: CenterStore,
  record: { client_uuid: string },
  user: Sender = readSignedInUser(),
): Promise<PushResult> => (store.push ? store.push(record, user) : 'skipped')

async function waitingIn(stores: readonly CenterStore[], user: Sender): Promise<Waiting[]> {
  const waiting: Waiting[] = []
  for (const store of stores)
    try {
      const scope = await scopeOf(store.key, user.poe_code)
      const keys = [...(await scope.keys('UNSYNCED')), ...(await scope.keys('FAILED'))]
      for (const client_uuid of keys) waiting.push({ store, client_uuid })
    } catch (error) {
      // What can be read goes out all the same.
      console.error(`[SY] ${store.key}`, error)
    }
  return waiting
}

async function pushInTurn(waiting: readonly Waiting[], user: Sender, follow: Follow) {
  const tally = { uploaded: 0, deferred: 0, failed: 0, firstError: '' }
  for (const [at, { store, client_uuid }] of waiting.entries()) {
    follow({ current: at + 1, total: waiting.length, label: store.label })
    const result = await pushRecord(store, { client_uuid }, user)
    if (result === true) tally.uploaded += 1
    else if (result === 'skipped') tally.deferred += 1
    else {
      tally.failed += 1
      tally.firstError ||= result.error
    }
  }
  writeText(LAST_SYNC_KEY, nowTimestamp())
  return tally
}

export const abortedBy = (error: unknown): RunOutcome => ({
  level: 'err',
  title: 'Sync aborted',
  desc: messageOf(error) || 'Unknown error',
})

/** Sends everything that waits, parents first. */
export async function syncNow(follow: Follow = () => {}): Promise<RunOutcome> {
  try {
    const user = readSignedInUser()
    const waiting = await waitingIn(
      SYNC_CENTER_STORES.filter(({ push }) => push),
      user,
    )
    const changes = await flushAlertOutbox()
    if (!waiting.length && !changes.sent && !changes.failed)
      return { level: 'ok', title: 'Nothing to sync', desc: 'All local records are already uploaded.' }

    const { deferred, firstError, ...records } = await pushInTurn(waiting, user, follow)
    const uploaded = records.uploaded + changes.sent
    const failed = records.failed + changes.failed
    if (!failed)
      return {
        level: 'ok',
        title: `Sync complete — ${uploaded} uploaded`,
        ...(deferred && { desc: `${plural(deferred, 'record')} deferred (open case view to complete).` }),
      }
    if (uploaded)
      return {
        level: 'warn',
        title: `${uploaded} uploaded · ${failed} failed`,
        desc: firstError ? `First error: ${firstError}` : 'See Failed Records for details.',
      }
    return {
      level: 'err',
      title: 'Sync failed',
      desc: firstError || 'No records were uploaded. Check server connectivity.',
    }
  } catch (error) {
    return abortedBy(error)
  }
}

/** Sends what waits in one store; null when nothing of it is sent from here. */
export async function syncStore(key: CenterStoreName, follow: Follow = () => {}): Promise<RunOutcome | null> {
  const store = SYNC_CENTER_STORES.find((each) => each.key === key)
  if (!store?.push) return null
  try {
    const user = readSignedInUser()
    const { uploaded, deferred, failed } = await pushInTurn(await waitingIn([store], user), user, follow)
    if (failed) return { level: 'warn', title: `${store.label}: ${uploaded} OK · ${failed} failed` }
    return {
      level: 'ok',
      title: `${store.label}: ${uploaded} uploaded`,
      ...(deferred && { desc: `${deferred} require case-view sync.` }),
    }
  } catch (error) {
    return abortedBy(error)
  }
}

/** Puts failed records back into the queue; tells how many were still failed. */
async function requeueFailed(listed: readonly FailedRecord[]): Promise<number> {
  let requeued = 0
  for (const { store, record } of listed)
    await patchRecord(store.key, record.client_uuid, null, (stored) => {
      if (stored.sync_status !== 'FAILED') return stored
      requeued += 1
      return { ...startedAfresh(stored), sync_status: 'UNSYNCED' }
    })
  return requeued
}

/** Tries everything again that failed, whatever kept it back; what is not sent from here the engine takes. */
export async function retryAllFailed(
  listed: readonly FailedRecord[],
  follow: Follow = () => {},
): Promise<{ requeued: number; outcome: RunOutcome }> {
  const requeued = await requeueFailed(listed)
  globalThis.__SYNC_NOW__?.('retryAllFailed')
  return { requeued, outcome: await syncNow(follow) }
}

/** Tries one failed record again; null when it is gone or not sent from here. */
export async function retryRecord({ store, record }: FailedRecord): Promise<PushResult | null> {
  await patchRecord(store.key, record.client_uuid, null, (stored) =>
    stored.sync_status === 'FAILED'
      ? {
          ...stored,
          sync_status: 'UNSYNCED',
          last_sync_error: null,
          record_version: nextVersion(stored),
          updated_at: nowTimestamp(),
        }
      : stored,
  )
  if (!store.push || !(await dbGet(store.key, record.client_uuid))) return null
  return pushRecord(store, record)
}
