import type { AlertView } from '@/db/alertTypes'
import { serverIdOf } from '@/db/serverCopy'

/**
 * Where an alert is worked on; null while the server doesn't have it. The number is an address that may come to
 * belong to another alert, so the alert's name goes along.
 */
export function warRoomAddress(alert: Partial<Pick<AlertView, 'id' | 'client_uuid'>>): string | null {
  const id = Number(serverIdOf(alert))
  if (!id) return null
  return `/alerts/${id}/war-room${alert.client_uuid ? `?alert=${encodeURIComponent(alert.client_uuid)}` : ''}`
}
