import type { Directive } from 'vue'

/**
 * Lifts an element above everything, out of any clipping or moved parent, without taking it from its place
 * in the document. Where the browser has no such layer, its stacking order has to do.
 */
export const vTopLayer: Directive<HTMLElement> = {
  mounted(element) {
    if (typeof element.showPopover !== 'function') return
    element.popover = 'manual'
    element.showPopover()
  },
}
