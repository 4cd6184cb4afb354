/** Short enough that a finger never waits for it, on an old phone too. */
const SLICE_MS = 10
const LOOK_AT_CLOCK_EVERY = 100

const nextTurn = () => new Promise<void>((resolve) => setTimeout(resolve))

/**
 * Goes through many things without holding up the page. Tells whether it came to the end: it gives up as soon
 * as nobody wants the result any more.
 */
export async function eachInSlices<T>(
  things: Iterable<T>,
  visit: (thing: T) => void,
  isWanted: () => boolean = () => true,
): Promise<boolean> {
  let begun = performance.now()
  let count = 0
  for (const thing of things) {
    visit(thing)
    count += 1
    if (count % LOOK_AT_CLOCK_EVERY || performance.now() - begun < SLICE_MS) continue
    await nextTurn()
    if (!isWanted()) return false
    begun = performance.now()
  }
  return true
}
