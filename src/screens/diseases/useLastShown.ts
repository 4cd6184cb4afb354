import { computed, shallowRef, watch, type Ref } from 'vue'

/** A sheet is open while something is selected and keeps showing it while it closes. */
export function useLastShown<T>(selected: Ref<T | null>) {
  const shown = shallowRef<T | null>(null)
  watch(selected, (entry) => entry && (shown.value = entry), { immediate: true, flush: 'sync' })
  const isOpen = computed({
    get: () => selected.value !== null,
    set: (open) => {
      if (!open) selected.value = null
    },
  })
  return { isOpen, shown }
}
