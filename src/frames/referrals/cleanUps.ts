import { sameCountry } from '@/access/countryNames'
import { readSignedInUser } from '@/access/session'
import { countryOf } from '@/access/scope'
import { messageOf } from '@/core/errors'
import { inTransaction } from '@/db/operations'
import type { ReferralNotification } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { hasFinished, officerOf } from '@/records/caseOfficers'
import { isFinished } from '@/records/caseOutcome'
import { casesOfReferral } from '@/records/casesOfReferral'
import { readCaseThere } from '@/sync/caseOnServer'
import { sendScreeningAgain } from '@/sync/screeningTransmission'
import { reopenLostCase } from '@/sync/serverNumber'
import { serverClock } from '@/sync/serverTime'
import { closeReferral, closingTimeOf } from './finishedCases'
import { hidden, hideCase, restoreCasesOf, restored } from './hiding'
import { timeOf } from './queueRow'
import { queueScope } from './queueScope'
import type { ReferralItem } from './serverReferrals'
import { findReferrals, summaryOf, type ReferralSummary } from './storedReferrals'

/* What hides referrals that should not be listed, and brings back those that should. Nothing is erased. */

const STORE = STORES.NOTIFICATIONS
/** Few enough that a capture or a case's save never waits for long. */
const CHANGED_AT_ONCE = 100

type Test = (summary: ReferralSummary) => boolean

/** Changes the found referrals, if they still pass the test when their turn comes. */
async function changeReferrals(
  found: readonly ReferralSummary[],
  test: Test,
  change: (stored: ReferralNotification) => ReferralNotification,
): Promise<ReferralNotification[]> {
  const changed: ReferralNotification[] = []
  for (let at = 0; at < found.length; at += CHANGED_AT_ONCE) {
    await inTransaction([STORE], 'clean-up aborted', async (transaction) => {
      for (const { uuid } of found.slice(at, at + CHANGED_AT_ONCE)) {
        const stored = await transaction.get(STORE, uuid)
        if (!stored || !test(summaryOf(stored))) continue
        transaction.put(STORE, change(stored))
        changed.push(stored)
      }
    })
  }
  return changed
}

async function swallowing(name: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.warn(`[NQ] ${name}`, messageOf(error))
  }
}

/**
 * Brings back the country's hidden referrals. What the server did not list last time stays hidden while it can
 * be asked again (`alsoStale`), or it would show for a moment at every visit.
 */
export const repair = (alsoStale: boolean): Promise<void> =>
  swallowing('repair', async () => {
    const country = countryOf(readSignedInUser())
    const mayReturn: Test = ({ isDeleted, reason, country_code }) =>
      isDeleted &&
      reason !== 'DUPLICATE' &&
      reason !== 'DISMISSED' &&
      (alsoStale || reason !== 'STALE') &&
      sameCountry(country_code, country)
    const returned = await changeReferrals(await findReferrals(mayReturn), mayReturn, restored)
    for (const referral of returned) if (referral.deleted_reason === 'STALE') await restoreCasesOf(referral)
  })

export const purgeForeignCountryRecords = (): Promise<void> =>
  swallowing('purgeForeignCountryRecords', async () => {
    const country = countryOf(readSignedInUser())
    const isForeign: Test = ({ isDeleted, country_code }) =>
      !isDeleted && Boolean(country_code) && !sameCountry(country_code, country)
    await changeReferrals(await findReferrals(isForeign), isForeign, (stored) => hidden(stored, 'FOREIGN'))
  })

const scoreOf = ({ points, version }: ReferralSummary) => 2 * points + version

/** Of several referrals of one screening the one that tells most stays. */
export const purgeGhostDuplicates = (): Promise<void> =>
  swallowing('purgeGhostDuplicates', async () => {
    const isTidied = queueScope(readSignedInUser())
    const takesPart: Test = (each) =>
      each.isReferral && !each.isDeleted && each.traveller !== '' && isTidied(each)
    const best = new Map<string, ReferralSummary>()
    const ghosts: ReferralSummary[] = []
    for (const each of await findReferrals(takesPart)) {
      const held = best.get(each.traveller)
      const isBetter = !held || scoreOf(each) > scoreOf(held)
      if (isBetter) best.set(each.traveller, each)
      if (held) ghosts.push(isBetter ? held : each)
    }
    await changeReferrals(ghosts, takesPart, (stored) => ({
      ...hidden(stored, 'DUPLICATE'),
      record_version: nextVersion(stored),
    }))
  })

/** Everything that the server listed for the officer, and when the asking began. */
export interface Snapshot {
  items: readonly ReferralItem[]
  /** Milliseconds, by the earlier one of the two clocks. */
  began: number
}

/**
 * Hides the officer's referrals that the server no longer lists, with their cases. It speaks for this officer's
 * area alone, knows nothing of what arrived while it answered, and never takes unsent work away.
 */
export const purgeStaleAgainstServer = ({ items, began }: Snapshot): Promise<void> =>
  swallowing('purgeStaleAgainstServer', async () => {
    const listed = new Set(items.flatMap((item) => [item.notification_uuid, item.primary_uuid]))
    const isOwn = queueScope(readSignedInUser())
    const isGone: Test = (each) =>
      !each.isDeleted &&
      each.sync !== 'UNSYNCED' &&
      each.synced > 0 &&
      each.synced < began &&
      !listed.has(each.uuid) &&
      !listed.has(each.traveller) &&
      isOwn(each)
    for (const each of await findReferrals(isGone)) {
      const cases = await casesOfReferral({ client_uuid: each.uuid, primary_screening_id: each.traveller })
      if (cases.some(hasUnsentWork)) continue
      // A traveller of this device's own was lost there, by a server that was restored from a backup.
      if (await sendScreeningAgain(each.traveller)) continue
      // It may have lost a finished case as well, and this device alone still has it.
      const finished = cases.find((stored) => isFinished(stored) && !stored.is_partial)
      if (finished) {
        // There may be thousands that are closed already.
        if (each.status !== 'CLOSED') await closeReferral(each.uuid, closingTimeOf(finished))
        continue
      }
      const [gone] = await changeReferrals([each], isGone, (stored) => hidden(stored, 'STALE'))
      if (!gone) continue
      for (const stored of cases) await hideCase(stored)
    }
  })

/** No server is restored from a backup in less. */
const RESTORE_MS = 5 * 60_000

/**
 * Sends endings again that a restored server has lost, with their alerts: it lists travellers as waiting whose cases this
 * phone has finished and sent. The newest are lost first: where it still has one, it has the others too.
 */
export const sendLostEndings = ({ items }: Pick<Snapshot, 'items'>): Promise<void> =>
  swallowing('sendLostEndings', async () => {
    const waiting = items.filter(({ notification_status }) => notification_status !== 'CLOSED')
    const names = new Set(waiting.map(({ notification_uuid }) => notification_uuid))
    const isEnded: Test = ({ status, serverUuid }) => status === 'CLOSED' && names.has(serverUuid)
    const ended = await findReferrals(isEnded)
    const closedAt = ({ row }: ReferralSummary) => timeOf(row.closed_at)
    for (const each of ended.sort((one, other) => closedAt(other) - closedAt(one))) {
      const cases = await casesOfReferral({ client_uuid: each.uuid, primary_screening_id: each.traveller })
      const sent = cases.find(
        (stored) => hasFinished(officerOf(stored), stored) && !stored.is_partial && !hasUnsentWork(stored),
      )
      const id = serverIdOf(sent)
      // Both by the server's clock: copies of its lists date `synced_at` by the phone's.
      if (!sent || !id || timeOf(sent.updated_at) > serverClock() - RESTORE_MS) continue
      const there = await readCaseThere(sent)
      if (there.kind === 'there') {
        if (isFinished(there.data)) return
        // A colleague has taken it up again.
        if (!(Number(there.data.record_version) < versionOf(sent))) continue
      } else if (there.kind === 'unheard' || (there.kind === 'nothing' && there.status !== 404)) return
      await reopenLostCase(sent, id)
    }
  })
