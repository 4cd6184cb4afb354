/** So soon after the last, and within half a button of it, a finger's next tap was meant for the same control. */
const DOUBLE_TAP_MS = 500
const FINGER_PX = 24

/** The control that lies there, its label being a part of it, and the words by which it says what it does. */
function touched(element: Element | null) {
  const hit = element?.closest('a, button, input, label, select, summary, textarea')
  const control = (hit as HTMLLabelElement | null)?.control ?? hit
  // A count changes with every press.
  return { control: control ?? element, words: control?.textContent?.replace(/[\d\s]+/g, '') ?? '' }
}

/**
 * A double tap presses one control, once or twice, but never what has come to lie under the finger between its
 * taps: that click is dropped, on every screen. A button that stays under the same words and means something
 * else after a press needs a `:key` that says so.
 */
export function dropStrayTaps(): void {
  /** What a series of quick taps on one spot began with. */
  let first = { ...touched(null), x: 0, y: 0 }
  /** When the page took in the latest of them; a slow one does so late, and shows even later what came of it. */
  let lastAt = -Infinity
  /** What pressed, and when: Safari's clicks don't tell. */
  let press = { isMouse: false, at: -Infinity, takenInAt: -Infinity }

  function onPress({ target, timeStamp: at, pointerType }: PointerEvent): void {
    press = { isMouse: pointerType === 'mouse', at, takenInAt: performance.now() }
    // A busy button gives no click, and is hammered on until something else takes its place.
    if (first.control?.matches(':disabled') && first.control.contains(target as Element))
      lastAt = press.takenInAt
  }

  function isRepeated({ detail, clientX, clientY }: PointerEvent): boolean {
    // A mouse's clicks are counted by the browser, at the speed that its user has chosen.
    if (press.isMouse) return detail > 1
    // A screen reader clicks without a press.
    const isPressed = performance.now() - press.takenInAt < DOUBLE_TAP_MS
    const isNear = Math.hypot(clientX - first.x, clientY - first.y) < FINGER_PX
    return isPressed && isNear && press.at - lastAt < DOUBLE_TAP_MS
  }

  function isFirst(element: Element | null): boolean {
    const { control, words } = touched(element)
    return control === first.control && words === first.words
  }

  function onClick(event: PointerEvent): void {
    // Keys and programs click nowhere.
    if (!event.detail) return
    const target = event.target as Element
    // Where the first still stands, a finger that met its neighbour meant it.
    const isStray =
      isRepeated(event) && !isFirst(target) && !isFirst(document.elementFromPoint(first.x, first.y))
    lastAt = performance.now()
    if (isStray) {
      event.preventDefault()
      event.stopImmediatePropagation()
    } else first = { ...touched(target), x: event.clientX, y: event.clientY }
  }

  window.addEventListener('pointerdown', onPress, { capture: true, passive: true })
  window.addEventListener('click', onClick, { capture: true })
}
