import { onMounted, onUnmounted, ref } from 'vue'
import { isNative, loadService } from '@/plugins/platform'

/** The soft keyboard's height in the native shell, with the focused field kept in view above it. */
export function useKeyboardMargin() {
  const margin = ref(0)
  const removals: Array<() => void> = []
  let left = false

  async function listen(): Promise<void> {
    const service = await loadService('keyboard')
    if (!service) return
    const { Keyboard } = service
    const shown = await Keyboard.addListener('keyboardWillShow', ({ keyboardHeight }) => {
      margin.value = keyboardHeight
      requestAnimationFrame(() =>
        document.activeElement?.scrollIntoView({ behavior: 'smooth', block: 'center' }),
      )
    })
    const hidden = await Keyboard.addListener('keyboardWillHide', () => (margin.value = 0))
    removals.push(
      () => void shown.remove(),
      () => void hidden.remove(),
    )
    if (left) removals.splice(0).forEach((remove) => remove())
  }

  onMounted(() => {
    if (isNative()) listen().catch(() => {})
  })
  onUnmounted(() => {
    left = true
    removals.splice(0).forEach((remove) => remove())
  })
  return margin
}
