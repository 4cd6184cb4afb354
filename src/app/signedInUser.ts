import { readonly, shallowRef } from 'vue'
import { forgetOfflineCredentials } from '@/access/offlineCredentials'
import {
  endSession,
  readSignedInUser,
  restoreSession,
  storeSession,
  type SessionRecord,
} from '@/access/session'
import { onPageEvent } from '@/core/pageEvents'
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

// The browser may keep a page that was left, with the officer of that time, and show it again at Back.
globalThis.addEventListener?.('pageshow', ({ persisted }) => {
  if (!persisted || readSignedInUser().id === user.value?.id) return
  user.value = null
  location.reload()
})

// The browser's process that held the database held the session too: it is put back for the page to come.
onPageEvent('database-lost', () => {
  if (user.value) storeSession(user.value)
  location.reload()
})
