/*
 * Runs the sync measurement in a browser page and prints its figures for a reader to compare with
 * the wanted limits.
 */
import { pathToFileURL } from 'node:url'
import type { SyncFigures } from './bench-sync-page'
import { measureInBrowser } from './measuringPage'

/** Prints how fast the sync engine uploads, and how soon it starts when most records are synchronised. */
export async function benchSync(): Promise<void> {
  const { synchronised, waiting, firstCountsMs, startMs, engineRate, bareRate, leftPending } =
    await measureInBrowser<SyncFigures>('scripts/bench-sync-page.ts')
  // The engine's speed is a share of the bare loop's: 350 against 500 records a second prints 70
  // %.
  console.log(
    `uploads: ${engineRate.toFixed(0)} records a second, a bare loop ${bareRate.toFixed(0)}: ` +
      `${((100 * engineRate) / bareRate).toFixed(0)} % (at least 70 % wanted); ${leftPending} left pending`,
  )
  console.log(
    `${synchronised} synchronised and ${waiting} waiting: first request after ${startMs.toFixed(0)} ms ` +
      `(at most 200 ms wanted); first pending counts of a page ${firstCountsMs.toFixed(0)} ms`,
  )
}

// Measures only when started as a script; importing the module just gives the function.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await benchSync()
