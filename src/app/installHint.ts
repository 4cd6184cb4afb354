import { onMounted, onUnmounted, readonly, ref } from 'vue'
import { dismissAndroidHint, dismissIosInstallHint, installHint } from './installation'

const HINT_AFTER_MS = 800

const hint = ref<ReturnType<typeof installHint>>(null)

/** The hint that shows now; it stands at the foot of the sign-in card or of the page. */
export const shownHint = readonly(hint)

/** Looks once in the life of the page whether this browser needs a hint. */
export function useInstallHint(): void {
  let timer: ReturnType<typeof setTimeout>
  onMounted(() => {
    timer = setTimeout(() => (hint.value = installHint()), HINT_AFTER_MS)
  })
  onUnmounted(() => clearTimeout(timer))
}

export function dismissHint(): void {
  if (hint.value === 'ios') dismissIosInstallHint()
  else dismissAndroidHint()
  hint.value = null
}
