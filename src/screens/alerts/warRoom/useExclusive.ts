import { ref, type Ref } from 'vue'

/** One action at a time: what is started meanwhile is dropped, not kept. */
export interface Exclusive {
  busy: Readonly<Ref<boolean>>
  /** Undefined when something else was running. */
  run: <T>(action: () => Promise<T>) => Promise<T | undefined>
}

export function useExclusive(): Exclusive {
  const busy = ref(false)
  return {
    busy,
    async run(action) {
      if (busy.value) return undefined
      busy.value = true
      try {
        return await action()
      } finally {
        busy.value = false
      }
    },
  }
}
