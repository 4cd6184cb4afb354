import { onUnmounted, ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { onStoreWrites } from '@/db/changes'
import { STORES } from '@/db/schema'
import { NO_FIGURES, readFigures } from './figures'

const FOLLOW_AFTER_MS = 250

/** The figures of the officer's point of entry, kept up with whatever is stored or uploaded. */
export function useFigures(day: string) {
  const figures = ref(NO_FIGURES)

  async function loadStats(): Promise<void> {
    const { poe_code } = readSignedInUser()
    if (!poe_code) return
    try {
      figures.value = await readFigures(poe_code, day)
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
  onUnmounted(() => {
    stopFollowing()
    clearTimeout(timer)
  })

  return { figures, loadStats }
}
