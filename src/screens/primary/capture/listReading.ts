import { ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'

/** Reads a list of the officer's point of entry. Of readings that overlap, the newest one is shown. */
export function useListReading<Found>(name: string, read: (poeCode: string) => Promise<Found>) {
  const found = shallowRef<Found | null>(null)
  const isLoading = ref(false)

  let latest = 0
  async function load(): Promise<void> {
    const mine = ++latest
    isLoading.value = true
    try {
      const { poe_code } = readSignedInUser()
      if (!poe_code) return
      const answer = await read(poe_code)
      if (mine === latest) found.value = answer
    } catch (error) {
      console.error(`[PS] ${name}`, error)
    } finally {
      if (mine === latest) isLoading.value = false
    }
  }

  return { found, isLoading, load }
}
