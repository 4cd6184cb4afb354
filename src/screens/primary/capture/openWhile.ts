import { computed, type Ref, type WritableComputedRef } from 'vue'

/** The `open` of a sheet that shows one thing and is open while it has it. */
export const openWhile = <T>(shown: Ref<T | null>): WritableComputedRef<boolean> =>
  computed({
    get: () => shown.value !== null,
    set: (open) => {
      if (!open) shown.value = null
    },
  })
