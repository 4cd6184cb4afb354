import type { Directive } from 'vue'

const hasTopLayer = typeof HTMLElement !== 'undefined' && 'showPopover' in HTMLElement.prototype

/**
 * Where a fixed element inside `container` counts from, when that is not the page: without a top layer
 * (Safari before 17) a moved sheet keeps it.
 */
export function fixedFrame(container: Element | string): DOMRect | null {
  if (hasTopLayer || typeof container === 'string') return null
  const probe = container.appendChild(document.createElement('i'))
  probe.style.cssText = 'position:fixed;inset:0;visibility:hidden'
  const frame = probe.getBoundingClientRect()
  probe.remove()
  return frame
}

/**
 * Lifts an element above everything, out of any clipping or moved parent, without taking it from its place
 * in the document. Where the browser has no such layer, its stacking order has to do.
 */
export const vTopLayer: Directive<HTMLElement> = {
  mounted(element) {
    if (!hasTopLayer) return
    element.popover = 'manual'
    element.showPopover()
  },
}
