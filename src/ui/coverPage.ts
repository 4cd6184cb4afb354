import { computed, shallowReactive, watch, type InjectionKey } from 'vue'

/** What stays usable above a layer: notices. */
const STAYS = 'ion-toast, script, style, link'
const OVERLAYS = 'ion-modal, ion-alert, ion-popover, ion-action-sheet, ion-loading'
/** The kit pulls the focus back into its topmost open overlay unless that carries this class. */
const FREE_FOCUS = 'ion-disable-focus-trap'

export interface CoverOptions {
  /** Open sheets and dialogs beneath are not only out of reach but unseen. */
  hideOverlays?: boolean
}

/** The layers that hide everything else now, with all that lies beneath them. */
const hiding = shallowReactive(new Map<Element, Element[]>())
export const isPageHidden = computed(() => hiding.size > 0)
/** Given to the parts of a covering layer: what they open lies above it. */
export const IS_COVERING: InjectionKey<true> = Symbol('covering')

/** Waits until nothing hides the page. Whatever a screen has to show must not lie over a locked one. */
export const pageShown = (): Promise<void> =>
  new Promise((shown) => {
    const stop = watch(
      isPageHidden,
      (hidden) => {
        if (hidden) return
        shown()
        queueMicrotask(() => stop())
      },
      { immediate: true, flush: 'sync' },
    )
  })

/**
 * Of two sheets that close in one instant the kit takes neither for the last: the page stays hidden from screen
 * readers, and does not scroll. Called when one is gone.
 */
export function releasePage(): void {
  if (document.querySelector(`:is(${OVERLAYS}):not(.overlay-hidden)`)) return
  document.querySelector('#main-content')?.removeAttribute('aria-hidden')
  document.body.classList.remove('backdrop-no-scroll')
}

/** Which layers cover an element now, with their options. */
const covers = new Map<Element, Map<Element, CoverOptions>>()

function apply(element: Element): void {
  const layers = [...(covers.get(element)?.values() ?? [])]
  element.toggleAttribute('inert', layers.length > 0)
  if (!element.matches(OVERLAYS)) return
  element.classList.toggle(FREE_FOCUS, layers.length > 0)
  element.classList.toggle(
    'beneath-cover',
    layers.some((layer) => layer.hideOverlays),
  )
}

function cover(element: Element, layer: Element, options: CoverOptions): void {
  covers.set(element, (covers.get(element) ?? new Map<Element, CoverOptions>()).set(layer, options))
  apply(element)
}

/**
 * For a sheet or dialog of a screen once it stands: the page may have been hidden while it was on its way, and
 * then it belongs beneath too.
 */
export function goBeneath(overlay: Element): void {
  for (const [layer, rest] of hiding) {
    if (rest.includes(overlay)) continue
    rest.push(overlay)
    cover(overlay, layer, { hideOverlays: true })
  }
}

function around(layer: Element): Element[] {
  const rest: Element[] = []
  for (let inner = layer; inner.parentElement && inner !== document.body; inner = inner.parentElement) {
    for (const sibling of inner.parentElement.children) {
      if (sibling !== inner && !sibling.matches(STAYS)) rest.push(sibling)
    }
  }
  return rest
}

/**
 * Gives the page to one layer: the focus moves into it (to `[autofocus]`, else to the layer), and everything
 * around it is out of reach for keyboard, touch and screen reader until the returned function is called.
 * Dialogs that open later lie above the layer and work: with `hideOverlays` screens wait with theirs.
 */
export function coverPage(layer: HTMLElement, options: CoverOptions = {}): () => void {
  const focusedBefore = document.activeElement
  const rest = around(layer)
  for (const element of rest) cover(element, layer, options)
  if (options.hideOverlays) hiding.set(layer, rest)
  const first = layer.querySelector<HTMLElement>('[autofocus]') ?? layer
  first.focus({ preventScroll: true })

  return () => {
    hiding.delete(layer)
    for (const element of rest.splice(0)) {
      covers.get(element)?.delete(layer)
      apply(element)
      if (!covers.get(element)?.size) covers.delete(element)
    }
    if (focusedBefore instanceof HTMLElement && focusedBefore.isConnected) {
      focusedBefore.focus({ preventScroll: true })
    }
  }
}
