import { onUnmounted, shallowRef, watch, type ShallowRef } from 'vue'

/** A click follows the finger's release by a moment. */
const CLICK_MS = 120
/** Who has not tapped again by then looks before the next tap. */
export const NEXT_TAP_MS = 800

/**
 * Follows a value, but not while the screen is touched: what lies under the finger must stay there. With
 * `NEXT_TAP_MS` also what lies under its next tap.
 */
export function useStillWhilePressed<T>(source: () => T, restMs = CLICK_MS): Readonly<ShallowRef<T>> {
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
    }, restMs)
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
