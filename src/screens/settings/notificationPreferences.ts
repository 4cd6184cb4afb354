import { readSignedInUser } from '@/access/session'
import { requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { readJson, writeJson } from '@/core/storage'

const KEY = 'alert_notif_prefs_v1'

export interface NotificationPreferences {
  sms: boolean
  email: boolean
  sms_number: string
  email_address: string
}

/** What this device was told last; what is missing or unreadable counts as never set. */
export function readPreferences(): NotificationPreferences {
  const stored = readJson<Partial<NotificationPreferences> | null>(KEY) ?? {}
  return {
    sms: stored.sms ?? false,
    email: stored.email ?? true,
    sms_number: stored.sms_number ?? '',
    email_address: stored.email_address ?? '',
  }
}

/**
 * Keeps them on this device, and tells the server when somebody is signed in and there is a network. False when
 * the device could not keep them.
 */
export function savePreferences({ sms, email, sms_number, email_address }: NotificationPreferences): boolean {
  const preferences = { sms, email, sms_number, email_address }
  const isKept = writeJson(KEY, preferences)
  const { id } = readSignedInUser()
  if (!id || !isOnline()) return isKept
  // A refusal changes nothing on this device, so nobody waits for the answer.
  void requestJson(`/users/${encodeURIComponent(id)}/notification-prefs`, {
    method: 'PATCH',
    query: { user_id: id },
    body: { in_app: true, ...preferences },
  })
  return isKept
}
