import { ref, watch, type Ref } from 'vue'

/**
 * True from the frame after a condition begins to hold. What lies below the first screenful waits for it, so
 * that the first thing to be read is there sooner.
 */
export function useOnceDrawn(holds: () => boolean): Readonly<Ref<boolean>> {
  const isDrawn = ref(false)
  watch(
    holds,
    (now) => {
      isDrawn.value = false
      if (now) requestAnimationFrame(() => setTimeout(() => (isDrawn.value = holds())))
    },
    { immediate: true, flush: 'sync' },
  )
  return isDrawn
}
