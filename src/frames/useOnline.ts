import { readonly, ref, type Ref } from 'vue'

const hasNetwork = () => globalThis.navigator?.onLine !== false
const online = ref(hasNetwork())

if (typeof window !== 'undefined') {
  const note = () => void (online.value = hasNetwork())
  window.addEventListener('online', note)
  window.addEventListener('offline', note)
}

/** Whether the device has a network; one answer for the whole page. */
export const useOnline = (): Readonly<Ref<boolean>> => readonly(online)
