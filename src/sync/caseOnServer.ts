import { dbGet } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { readCase, type ServerCaseCopy } from '@/records/caseCopy'
import { patchRecord } from './recordState'
import type { StoredAnswer } from './reportedRequest'
import { look, lookByNumber, type Look } from './serverNumber'

/* How the server holds a case, and the referral on which it was opened, now. */

const NOTHING = { kind: 'nothing', status: 404 } as const

type NamedReferral = Pick<ReferralNotification, 'client_uuid' | 'server_uuid'>

async function lookAtCase(path: string, meant?: string): Promise<Look<ServerCaseCopy>> {
  const seen = await look<ServerCaseCopy>(path, meant)
  return seen.kind === 'there' ? { ...seen, data: readCase(seen.data) } : seen
}

/** The case that the server holds on a referral, whoever opened it. */
export const findCaseThere = ({ server_uuid, client_uuid }: NamedReferral): Promise<Look<ServerCaseCopy>> =>
  lookAtCase(`/secondary-screenings/by-notification/${encodeURIComponent(server_uuid ?? client_uuid)}`)

export interface ReferralThere extends StoredAnswer {
  notification?: ReferralNotification | null
  primary_screening?: PrimaryScreening | null
}
export const findReferralThere = (name: string): Promise<Look<ReferralThere>> =>
  look(`/notifications/by-uuid/${encodeURIComponent(name)}`)

/** The server has a name of its own for a referral that was made here. It tells that with the traveller's screening. */
export async function learnReferralName(referral: ReferralNotification): Promise<string | null> {
  const screening = await dbGet(STORES.PRIMARY_SCREENINGS, referral.primary_screening_id)
  if (!serverIdOf(screening)) return null
  const seen = await lookByNumber<ReferralThere>(STORES.PRIMARY_SCREENINGS, screening!)
  const server_uuid = seen.kind === 'there' ? seen.data.notification?.client_uuid : null
  if (!server_uuid) return null
  await patchRecord(STORES.NOTIFICATIONS, referral.client_uuid, null, (stored) => ({
    ...stored,
    server_uuid,
  }))
  return server_uuid
}

/** The case that the server holds on the referral of a case as this device stores it. */
export async function findFirstCase({ notification_id }: SecondaryCase): Promise<Look<ServerCaseCopy>> {
  if (!notification_id) return NOTHING
  const referral = await dbGet(STORES.NOTIFICATIONS, notification_id).catch(() => null)
  const server_uuid = referral && (referral.server_uuid ?? (await learnReferralName(referral)))
  const seen = await findCaseThere({ client_uuid: notification_id, server_uuid })
  return seen.kind === 'there' && !seen.data.client_uuid ? NOTHING : seen
}

/** A case that the server has had, with its lists. Where it is not shown by its number, it may be by its referral. */
export async function readCaseThere(record: SecondaryCase): Promise<Look<ServerCaseCopy>> {
  const path = `/screening-records/${encodeURIComponent(String(serverIdOf(record)))}`
  const seen = await lookAtCase(path, record.client_uuid)
  if (seen.kind !== 'nothing') return seen
  const first = await findFirstCase(record)
  const isMeant = first.kind === 'there' && first.data.client_uuid === record.client_uuid
  return isMeant || first.kind === 'unheard' ? first : seen
}

/** What became of a case that is not shown: its state alone is told to more readers. */
export const readStateThere = (record: SecondaryCase): Promise<Look<ServerCaseCopy>> =>
  lookAtCase(`/secondary-screenings/${encodeURIComponent(String(serverIdOf(record)))}`, record.client_uuid)
