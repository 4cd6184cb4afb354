/*
 * Judges the disease engine for accuracy and speed, directly in Node without a browser. One
 * assembled set of diseases serves three checks, of ill, benign and everyday travellers, and then
 * the timing. The results are printed beside their limits; nothing here fails when a limit is
 * missed.
 */
import { performance } from 'node:perf_hooks'
import { pathToFileURL } from 'node:url'
import { assembleDiseases } from '@/intelligence/assemble'
import { builtinKnowledge } from '@/intelligence/knowledge/knowledgeBase'
import { everydayNationalAlarms } from '@/intelligence/testing/everydayIllnesses'
import { accuracyOf, analyse, falseAlarms, presentations } from '@/intelligence/testing/presentations'

const ROUNDS = 20

/** Prints how often the engine ranks the disease that a clinician would suspect, and what an analysis takes. */
export function benchEngine(): void {
  const diseases = assembleDiseases(builtinKnowledge)
  const { cases, first, amongThree, missed } = accuracyOf(diseases)
  // With 40 cases, 37 hits print as 92.5 %.
  const percent = (part: number) => `${((100 * part) / cases).toFixed(1)} %`
  console.log(
    `${cases} ill travellers: expected disease first ${percent(first)}, among the three ${percent(amongThree)}`,
  )
  console.log(`  not first: ${missed.join(', ')}`)
  const alarms = falseAlarms(diseases)
  // Without alarms the line would end in a space, which `trimEnd` removes.
  console.log(`benign travellers with HIGH or CRITICAL risk: ${alarms.length} ${alarms.join(', ')}`.trimEnd())

  const everyday = everydayNationalAlarms(diseases)
  // The number counts every alarm, while the set names each distinct one once.
  console.log(
    `everyday illnesses with a national alarm: ${everyday.alarms.length} of ${everyday.travellers} (${[...new Set(everyday.alarms)].join('; ')})`,
  )

  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1)
    for (const traveller of presentations) {
      const start = performance.now()
      analyse(diseases, traveller)
      times.push(performance.now() - start)
    }
  times.sort((a, b) => a - b)
  // Takes a value that was really measured, rounding the position down: of 200 times, the share
  // 0.99 gives 0.99 × 199 = 197.01, so index 197. The list must be sorted first.
  const at = (share: number) => times[Math.floor(share * (times.length - 1))]!.toFixed(3)
  console.log(`one analysis: median ${at(0.5)} ms, 99 % within ${at(0.99)} ms (at most 2 ms wanted)`)
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) benchEngine()
