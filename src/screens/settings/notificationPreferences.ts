import { readSignedInUser } from '@/access/session'
import { requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { readJson, writeJson } from '@/core/storage'

/** What was saved last, whoever did. */
const KEY = 'alert_notif_prefs_v1'
/** Phones go from hand to hand. Older builds kept nothing here. */
const BY_OFFICER_KEY = 'alert_notif_prefs_by_officer'

export interface NotificationPreferences {
  sms: boolean
  email: boolean
  sms_number: string
  email_address: string
}

type Kept = Partial<NotificationPreferences>
const readAll = () => readJson<Record<string, Kept>>(BY_OFFICER_KEY)

/** What this officer told this device last; what is missing or unreadable counts as never set. */
export function readPreferences(): NotificationPreferences {
  const all = readAll()
  const stored = (all ? all[String(readSignedInUser().id)] : readJson<Kept>(KEY)) ?? {}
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
  const { id } = readSignedInUser()
  const isKept =
    writeJson(KEY, preferences) && writeJson(BY_OFFICER_KEY, { ...readAll(), [String(id)]: preferences })
  if (!id || !isOnline()) return isKept
  // A refusal changes nothing on this device, so nobody waits for the answer.
  void requestJson(`/users/${encodeURIComponent(id)}/notification-prefs`, {
    method: 'PATCH',
    query: { user_id: id },
    body: { in_app: true, ...preferences },
  })
  return isKept
}
