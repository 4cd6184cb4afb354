import { onUnmounted, shallowRef, watch, type ShallowRef } from 'vue'

/** A click follows the finger's release by a moment. */
const CLICK_MS = 120

/** Follows a value, but not while the screen is touched: what lies under the finger must stay there. */
export function useStillWhilePressed<T>(source: () => T): Readonly<ShallowRef<T>> {
  const shown = shallowRef(source())
  let isPressed = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const follow = () => {
    if (!isPressed) shown.value = source()
  }
  const press = () => {
    clearTimeout(timer)
    isPressed = true
  }
  const release = () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      isPressed = false
      follow()
    }, CLICK_MS)
  }
  watch(source, follow)
  const options = { capture: true, passive: true }
  window.addEventListener('pointerdown', press, options)
  window.addEventListener('pointerup', release, options)
  window.addEventListener('pointercancel', release, options)
  onUnmounted(() => {
    clearTimeout(timer)
    window.removeEventListener('pointerdown', press, options)
    window.removeEventListener('pointerup', release, options)
    window.removeEventListener('pointercancel', release, options)
  })
  return shown
}
