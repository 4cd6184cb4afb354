import { advanceQueueCursor, pullPages, usableCursor } from './queuePull'
import { writeToIdb } from './serverReferrals'

export interface TakenChanges {
  isAnswered: boolean
  /** The keys of the referrals that changed here. */
  keys: string[]
}

/** Takes over what has changed in the server's queue since it was last asked. */
export async function takeOverQueueChanges(isOnline: () => boolean): Promise<TakenChanges> {
  const pull = await pullPages(isOnline, usableCursor())
  const keys = await writeToIdb(pull.items)
  advanceQueueCursor(pull)
  return { isAnswered: pull.answered > 0, keys }
}
