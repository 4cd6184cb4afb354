/** What may stay usable above a covering layer: notices, and whatever says so itself. */
const STAYS = 'ion-toast, [data-above-cover], script, style, link'
const OVERLAYS = 'ion-modal, ion-alert, ion-popover, ion-action-sheet, ion-loading'
/** The kit pulls the focus back into its topmost open overlay unless that carries this class. */
const FREE_FOCUS = 'ion-disable-focus-trap'

/** How many layers cover an element now. */
const covered = new Map<Element, number>()

function cover(element: Element): void {
  const layers = covered.get(element) ?? 0
  covered.set(element, layers + 1)
  if (layers > 0) return
  element.toggleAttribute('inert', true)
  if (element.matches(OVERLAYS)) element.classList.add('beneath-cover', FREE_FOCUS)
}

function uncover(element: Element): void {
  const layers = (covered.get(element) ?? 1) - 1
  if (layers > 0) {
    covered.set(element, layers)
    return
  }
  covered.delete(element)
  element.toggleAttribute('inert', false)
  if (element.matches(OVERLAYS)) element.classList.remove('beneath-cover', FREE_FOCUS)
}

/**
 * Takes everything around the layer from keyboard, touch and screen reader until the returned function
 * is called. Dialogs that open later lie above the layer and work.
 */
export function coverRest(layer: Element): () => void {
  const rest: Element[] = []
  for (let inner = layer; inner.parentElement && inner !== document.body; inner = inner.parentElement) {
    for (const sibling of inner.parentElement.children) {
      if (sibling !== inner && !sibling.matches(STAYS)) rest.push(sibling)
    }
  }
  rest.forEach(cover)
  return () => rest.splice(0).forEach(uncover)
}
