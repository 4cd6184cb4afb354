import { readonly, ref, watch, type Ref } from 'vue'

/** So soon after the first, a second tap was not meant for what has come to stand beneath it. */
export const DOUBLE_TAP_MS = 500

/** False for that long after something changed, a step of a form say: its new button waits. */
export function useStoodStill(changing: () => unknown): Readonly<Ref<boolean>> {
  const isStill = ref(true)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(
    changing,
    () => {
      isStill.value = false
      clearTimeout(timer)
      timer = setTimeout(() => (isStill.value = true), DOUBLE_TAP_MS)
    },
    { flush: 'sync' },
  )
  return readonly(isStill)
}
