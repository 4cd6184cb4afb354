import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson } from '@/core/http'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { isTrusted, noteNumber, type ServerNumber } from '@/sync/serverNumber'

interface NamedReferral {
  notification?: { id?: ServerNumber | null } | null
}
interface NamedScreening {
  client_uuid?: string
  notification_id?: ServerNumber | null
}

/** What the server holds there; null when it has no such thing, undefined without an answer. */
async function ask<T>(path: string): Promise<T | null | undefined> {
  const { body, status } = await requestJson<T>(path, {
    query: { user_id: readSignedInUser().id },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  if (status === 404) return null
  return body?.success ? (body.data ?? null) : undefined
}

/**
 * The server's number of a referral as it is today: a restored server gives numbers out anew, and the one that is
 * remembered may be a stranger's. Null when the server has none, undefined when it did not answer.
 */
export async function currentReferralNumber(uuid: string): Promise<ServerNumber | null | undefined> {
  const stored = await dbGet(STORES.NOTIFICATIONS, uuid)
  const known = serverIdOf(stored)
  if (!stored || !known) return null
  if (isTrusted(uuid, known)) return known
  const there = await ask<NamedReferral>(
    `/notifications/by-uuid/${encodeURIComponent(stored.server_uuid ?? uuid)}`,
  )
  let id = there && there.notification?.id
  if (there === null && !stored.server_uuid) {
    // The server never learns the name of a referral that a device made, but that of its screening.
    const screening = await dbGet(STORES.PRIMARY_SCREENINGS, stored.primary_screening_id)
    const number = serverIdOf(screening)
    const held =
      number && (await ask<NamedScreening>(`/primary-records/${encodeURIComponent(String(number))}`))
    if (held === undefined) return undefined
    id = held && held.client_uuid === screening!.client_uuid ? held.notification_id : null
  }
  if (id) noteNumber(uuid, id)
  return id
}
