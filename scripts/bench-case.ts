/*
 * Prints the costs of a secondary case, measured by a page script in a slowed browser. That script
 * returns medians and counts, and this side merely formats them; the shared type keeps the two in
 * step.
 */
import { pathToFileURL } from 'node:url'
import type { CaseFigures } from './bench-case-page'
import { measureInBrowser } from './measuringPage'

const SLOWED = 4

/** Prints what a secondary case costs on a slow phone, its screen apart. */
export async function benchCase(): Promise<void> {
  const { stored, longList, transactions, ms } = await measureInBrowser<CaseFigures>(
    'scripts/bench-case-page.ts',
    SLOWED,
  )
  // Accepts just the names that the page measured, so a renamed step fails type checking here.
  const of = (name: keyof typeof ms) => `${ms[name].toFixed(0)} ms`
  console.log(`a case opened among ${stored} stored ones  ${of('open')}`)
  console.log(
    `a step saved                          ${of('save')}, with a list of ${longList} rows ${of('longSave')}; ` +
      `write transactions ${transactions.short} and ${transactions.long} (one each)`,
  )
  console.log(`"Analyse" to the result               ${of('analyse')} (at most 150)`)
  console.log(`the disposition with its alert        ${of('finish')}`)
}

// Measures when started directly, not when imported.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await benchCase()
