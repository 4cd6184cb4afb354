import { readonly, ref, type Ref } from 'vue'
import { isOnline } from '@/core/online'

const online = ref(isOnline())

if (typeof window !== 'undefined') {
  const note = () => void (online.value = isOnline())
  window.addEventListener('online', note)
  window.addEventListener('offline', note)
}

/** Whether the device has a network; one answer for the whole page. */
export const useOnline = (): Readonly<Ref<boolean>> => readonly(online)
