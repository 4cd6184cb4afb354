import { askForSigns } from './deskSigns'
import { advanceQueueCursor, isComplete, pullPages, usableCursor, type Pull } from './queuePull'
import { writeToIdb } from './serverReferrals'

type Show = (keys: string[]) => Promise<void>

/** Behind all the newer referrals somebody may still wait. Tells whether everybody who does is known now. */
async function takeOverWaiting(isOnline: () => boolean, show: Show): Promise<boolean> {
  const open = await pullPages(isOnline, null, 'OPEN')
  const isFiltered = open.answered > 0
  const seen = isFiltered ? await pullPages(isOnline, null, 'IN_PROGRESS') : open
  if (isFiltered) await show(await writeToIdb([...open.items, ...seen.items]))
  return isComplete(open) && isComplete(seen)
}

/**
 * Takes over what was pulled, with whoever waits behind it, and notes up to when the queue is known. `show` gets the
 * keys of what changed here as soon as it is stored. Tells whether everybody who waits is known.
 */
export async function takeOverPull(pull: Pull, isOnline: () => boolean, show: Show): Promise<boolean> {
  await show(await writeToIdb(pull.items, !pull.since))
  const hasMore = !pull.since && pull.answered > 0 && !isComplete(pull)
  const knowsWaiting = hasMore ? await takeOverWaiting(isOnline, show) : isComplete(pull)
  advanceQueueCursor(pull)
  if (pull.answered) askForSigns()
  return knowsWaiting
}

/** Takes over what has changed in the server's queue since it was last asked. Tells whether it has answered. */
export async function takeOverQueueChanges(
  isOnline: () => boolean,
  show: Show = async () => {},
): Promise<boolean> {
  const pull = await pullPages(isOnline, usableCursor())
  await takeOverPull(pull, isOnline, show)
  return pull.answered > 0
}
