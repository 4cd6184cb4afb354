export interface Viewport {
  /** The layout viewport. */
  width?: number
  height?: number
  /** The part of it that is seen, smaller while a soft keyboard shrinks the view. */
  visibleWidth?: number
  visibleHeight?: number
  keyboardHeight: number
}

export interface Control {
  top: number
  bottom: number
  left: number
  width: number
}

export interface PanelPlace {
  left: number
  top: number
  width: number
  maxHeight: number
}

const NARROW = 520
const LARGEST = 280
const COMFORTABLE = 140
const MARGIN = 12
const EDGE = 8
const BOTTOM_RESERVE = 60

export const isNarrow = (width: number): boolean => width > 0 && width <= NARROW

export function usableHeight({ height = 800, visibleHeight = 0, keyboardHeight }: Viewport): number {
  const keyboardShrinksView = visibleHeight > 100 && visibleHeight < height - 80
  return keyboardShrinksView ? visibleHeight : Math.max(120, height - keyboardHeight)
}

/** Where the panel fits: below the control, or above it when there is clearly more room. */
export function placePanel(control: Control, viewport: Viewport): PanelPlace {
  const height = usableHeight(viewport)
  const screenWidth = viewport.visibleWidth ?? viewport.width ?? 360
  const below = height - control.bottom - MARGIN
  const above = control.top - MARGIN

  const narrow = screenWidth <= NARROW
  const width = narrow
    ? Math.max(LARGEST, Math.min(screenWidth - 2 * MARGIN, 460))
    : Math.max(control.width, LARGEST)
  const left = narrow
    ? Math.max(MARGIN, Math.round((screenWidth - width) / 2))
    : Math.max(EDGE, Math.min(control.left, screenWidth - width - EDGE))

  if (below < COMFORTABLE && above > below) {
    const maxHeight = Math.min(above, LARGEST)
    return { left, width, maxHeight, top: Math.max(EDGE, control.top - maxHeight) }
  }
  return {
    left,
    width,
    maxHeight: Math.min(Math.max(below, COMFORTABLE), LARGEST),
    top: Math.min(control.bottom, height - BOTTOM_RESERVE),
  }
}
