import { onMounted, onUnmounted, ref } from 'vue'
import { watchSoftKeyboard } from '@/plugins/softKeyboard'

const showFocusedField = () => document.activeElement?.scrollIntoView({ behavior: 'smooth', block: 'center' })

/** Room for the phone's soft keyboard, with the focused field kept in view above it. */
export function useKeyboardMargin() {
  const margin = ref(0)
  let stop = () => {}
  onMounted(() => {
    stop = watchSoftKeyboard({
      onShow: (height) => {
        if (height > 0) margin.value = height
        requestAnimationFrame(showFocusedField)
      },
      onHide: () => (margin.value = 0),
    })
  })
  onUnmounted(() => stop())
  return margin
}
