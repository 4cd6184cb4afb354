import { withTimeout } from '@/core/timeLimit'

/** A server that does not answer must not keep anybody waiting. */
const LONGEST_WAIT_MS = 8000

/**
 * The last save of a form whose records lie on the server only. It goes on when its officer leaves the screen; what he
 * reads next waits for it, or he would start from an older state, and taking back what he has saved would be no change.
 */
export function lastSaveOf() {
  let last: Promise<unknown> = Promise.resolve()
  return {
    follow<T>(save: Promise<T>): Promise<T> {
      last = save
      return save
    },
    settled: () => withTimeout(last, LONGEST_WAIT_MS).catch(() => {}),
  }
}
