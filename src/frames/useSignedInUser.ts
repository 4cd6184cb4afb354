import { shallowReadonly, shallowRef, type ShallowRef } from 'vue'
import { readSignedInUser, type SessionRecord } from '@/access/session'
import { useWhileShown } from '@/ui/useWhileShown'

/**
 * Who is signed in, for a template: read afresh whenever the screen is entered, since phones go from hand
 * to hand. What is written or sent asks `readSignedInUser` at that moment.
 */
export function useSignedInUser(): Readonly<ShallowRef<Partial<SessionRecord>>> {
  const user = shallowRef(readSignedInUser())
  useWhileShown(() => void (user.value = readSignedInUser()))
  return shallowReadonly(user)
}
