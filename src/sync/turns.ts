const lastTurns = new Map<string, Promise<unknown>>()

/** Whether somebody is sending this record. */
export const isUnderWay = (clientUuid: string): boolean => lastTurns.has(clientUuid)

/**
 * Uploads of one record go one after another, in the order in which they were asked for, whoever asks. Each
 * reads the record when its turn comes, and finds it sent where the one before has brought it there.
 */
export function inTurn<T>(clientUuid: string, upload: () => Promise<T>): Promise<T> {
  const before = lastTurns.get(clientUuid) ?? Promise.resolve()
  const upcoming = before.then(upload)
  const turn = upcoming
    .catch(() => {})
    .finally(() => {
      if (lastTurns.get(clientUuid) === turn) lastTurns.delete(clientUuid)
    })
  lastTurns.set(clientUuid, turn)
  return upcoming
}
