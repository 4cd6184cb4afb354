import { readonly, shallowRef } from 'vue'
import { forgetOfflineCredentials } from '@/access/offlineCredentials'
import { endSession, restoreSession, type SessionRecord } from '@/access/session'
import { clearPin } from '@/plugins/biometric'

const user = shallowRef<SessionRecord | null>(null)

/** Who is signed in, as the frame shows it. Screens read the stored record instead. */
export const signedInUser = readonly(user)

export const restoreSignedInUser = (): SessionRecord | null => (user.value = restoreSession())

export const setSignedInUser = (record: SessionRecord): void => void (user.value = record)

/** Ends the session and forgets what would open the device again; every record stays. */
export function signOut(): void {
  console.info('[POE AUTH] User signed out — AUTH_DATA cleared')
  endSession()
  forgetOfflineCredentials()
  clearPin()
  user.value = null
}
