import { advanceQueueCursor, isComplete, pullPages, usableCursor } from './queuePull'
import { writeToIdb } from './serverReferrals'

export interface TakenChanges {
  isAnswered: boolean
  /** The keys of the referrals that changed here. */
  keys: string[]
}

/** Behind all the newer referrals somebody may still wait. Tells whether everybody who does is known now. */
export async function takeOverWaiting(
  isOnline: () => boolean,
): Promise<{ isWhole: boolean; keys: string[] }> {
  const open = await pullPages(isOnline, null, 'OPEN')
  const isFiltered = open.answered > 0
  const seen = isFiltered ? await pullPages(isOnline, null, 'IN_PROGRESS') : open
  const keys = isFiltered ? await writeToIdb([...open.items, ...seen.items]) : []
  return { isWhole: isComplete(open) && isComplete(seen), keys }
}

/** Takes over what has changed in the server's queue since it was last asked. */
export async function takeOverQueueChanges(isOnline: () => boolean): Promise<TakenChanges> {
  const cursor = usableCursor()
  const pull = await pullPages(isOnline, cursor)
  const keys = await writeToIdb(pull.items)
  if (!cursor && pull.answered && !isComplete(pull)) keys.push(...(await takeOverWaiting(isOnline)).keys)
  advanceQueueCursor(pull)
  return { isAnswered: pull.answered > 0, keys }
}
