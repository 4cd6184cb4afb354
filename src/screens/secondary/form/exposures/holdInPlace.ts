import { nextTick } from 'vue'

/** Keeps an element under the finger while something above it grows: the next tap must not hit another one. */
export async function holdInPlace(element: Element | null, change: () => void): Promise<void> {
  const before = element?.getBoundingClientRect().top ?? 0
  change()
  await nextTick()
  const moved = (element?.getBoundingClientRect().top ?? 0) - before
  if (!moved) return
  const scroller = await element?.closest('ion-content')?.getScrollElement()
  scroller?.scrollBy(0, moved)
}
