import { onUnmounted, ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { nowTimestamp } from '@/core/recordTime'
import { onStoreWrites } from '@/db/changes'
import { STORES } from '@/db/schema'
import { NO_FIGURES, readFigures } from './captureFigures'

const FOLLOW_AFTER_MS = 250
const FOLLOW_DAY_EVERY_MS = 10_000

const utcDay = () => nowTimestamp().slice(0, 10)

/** The figures of the officer's point of entry, kept up with whatever is stored or uploaded. */
export function useFigures() {
  const figures = ref(NO_FIGURES)
  /** The UTC date that counts as today; it may turn while the screen is shown. */
  const today = ref(utcDay())

  async function loadStats(): Promise<void> {
    const { poe_code } = readSignedInUser()
    today.value = utcDay()
    if (!poe_code) return
    try {
      figures.value = await readFigures(poe_code, today.value)
    } catch (error) {
      console.error('[PS] loadStats', error)
    }
  }

  // Uploads write in bursts.
  let timer: ReturnType<typeof setTimeout> | undefined
  const stopFollowing = onStoreWrites((writes) => {
    if (timer || !(writes.has(STORES.PRIMARY_SCREENINGS) || writes.has(STORES.NOTIFICATIONS))) return
    timer = setTimeout(() => {
      timer = undefined
      void loadStats()
    }, FOLLOW_AFTER_MS)
  })
  // The next day begins although nobody is screened.
  const clock = setInterval(() => today.value !== utcDay() && void loadStats(), FOLLOW_DAY_EVERY_MS)
  onUnmounted(() => {
    stopFollowing()
    clearTimeout(timer)
    clearInterval(clock)
  })

  return { figures, today, loadStats }
}
