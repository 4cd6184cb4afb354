/* Both run inside the page, so they hold nothing from outside. */

/** What reaches beyond the sides of the screen, unless it lies in something that scrolls or cuts it. */
export function tooWide(): string[] {
  // The page's own frames may clip too, but what they cut off is lost to the reader, so they don't
  // excuse an element.
  const frames = 'body, ion-app, ion-router-outlet, .ion-page, ion-content'
  // One pixel of leeway for rounding: in a window of 360 px a right edge at 360.6 passes and one
  // at 361.4 is out.
  const isOut = (element: Element) => {
    const { left, right } = element.getBoundingClientRect()
    return right > innerWidth + 1 || left < -1
  }
  // Climbs from parent to parent up to the body. A parent that clips or scrolls excuses the
  // element only if it lies within the screen itself.
  const isHeldBack = (element: Element): boolean => {
    const parent = element.parentElement
    if (!parent || parent === document.body) return false
    const holds =
      getComputedStyle(parent).overflowX !== 'visible' && !parent.matches(frames) && !isOut(parent)
    return holds || isHeldBack(parent)
  }
  const wide = [...document.querySelectorAll('ion-router-outlet *')].filter(
    (element) =>
      isOut(element) &&
      element.getBoundingClientRect().height > 0 &&
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
      !isHeldBack(element),
  )
  // Keeps the innermost elements: when a wide table makes its wrapper wide, only the table is
  // named.
  return wide
    .filter((element) => !wide.some((other) => other !== element && element.contains(other)))
    .map((element) => {
      const name = [element.tagName.toLowerCase(), ...element.classList].join('.')
      return `${name} "${(element.textContent ?? '').trim().slice(0, 40)}"`
    })
}

/** What a finger may miss: the area that answers to a tap, labels and enlarged edges included. */
export function smallTargets(smallest: number): string[] {
  const controls =
    'button, a[href], input, select, textarea, summary, [role=button], [role=link], [role=switch], [role=tab], [tabindex="0"]'

  function areaOf(element: HTMLElement): [number, number] | null {
    // A tap on a label counts for its control, whether the label refers to it or encloses it.
    const labels = [...((element as HTMLInputElement).labels ?? []), element.closest('label')]
    const parts = [element, ...labels].filter((part) => part !== null)
    // The largest box comes first, and its centre is where probing starts.
    const [{ left, top, width, height }] = parts
      .map((part) => part.getBoundingClientRect())
      .sort((one, other) => other.width * other.height - one.width * one.height) as [DOMRect]
    if (width >= smallest && height >= smallest) return null
    const [x, y] = [left + width / 2, top + height / 2]
    // Asks what lies on top at that point, so a covered spot does not count, while an edge
    // enlarged by a pseudo-element does.
    const answers = (dx: number, dy: number) => {
      const hit = document.elementFromPoint(x + dx, y + dy)
      return hit !== null && parts.some((part) => part.contains(hit))
    }
    // A centre that is covered or outside the window can't be measured, so the control is passed
    // over, not reported.
    if (!answers(0, 0)) return null
    // Goes outwards pixel by pixel until the control no longer answers, at most as far as the
    // wanted size.
    const reach = (dx: number, dy: number) => {
      let steps = 0
      while (steps < smallest && answers(dx * (steps + 1), dy * (steps + 1))) steps += 1
      return steps
    }
    // The centre pixel counts once: 11 steps to the left and 12 to the right make a width of 24.
    return [reach(-1, 0) + 1 + reach(1, 0), reach(0, -1) + 1 + reach(0, 1)]
  }

  return [...document.querySelectorAll<HTMLElement>(controls)].flatMap((element) => {
    // A link within a sentence is as high as its line.
    if (!element.checkVisibility() || getComputedStyle(element).display === 'inline') return []
    const area = areaOf(element)
    // One pixel is forgiven for rounding: with 44 wanted, 43 passes and 42 is reported.
    if (!area || Math.min(...area) >= smallest - 1) return []
    const name = element.getAttribute('aria-label') ?? (element.textContent?.trim() || element.tagName)
    return [`"${name.replace(/\s+/g, ' ').slice(0, 40)}" ${area.join(' × ')}`]
  })
}
