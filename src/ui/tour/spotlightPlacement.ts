export interface Box {
  left: number
  top: number
  width: number
  height: number
}

export interface Spotlight {
  card: { left: number; top: number; width: number; maxHeight: number; side: 'below' | 'above' | 'centre' }
  /** The target touches the screen's edge and should be brought to the middle. */
  scroll: boolean
}

const CARD_WIDTH = 340
const CARD_HEIGHT = 200
const MARGIN = 16
const GAP = 18
const ROOM = 24
const EDGE_BAND = 48

/** Where the card goes: below the target, else above it, else in the middle. */
export function placeCard(target: Box | null, screen: { width: number; height: number }): Spotlight {
  const width = Math.min(CARD_WIDTH, screen.width - 2 * MARGIN)
  const tallest = screen.height - 2 * MARGIN
  const centred: Spotlight['card'] = {
    left: (screen.width - width) / 2,
    top: (screen.height - CARD_HEIGHT) / 2,
    width,
    maxHeight: tallest,
    side: 'centre',
  }
  if (!target) return { card: centred, scroll: false }

  const bottom = target.top + target.height
  const scroll = target.top < EDGE_BAND || bottom > screen.height - EDGE_BAND
  const beneathCentre = target.left + target.width / 2 - width / 2
  const left = Math.max(MARGIN, Math.min(beneathCentre, screen.width - width - MARGIN))

  if (screen.height - bottom - ROOM >= CARD_HEIGHT) {
    const top = bottom + GAP
    return { card: { left, top, width, maxHeight: screen.height - top - MARGIN, side: 'below' }, scroll }
  }
  if (target.top - ROOM >= CARD_HEIGHT) {
    const top = Math.max(MARGIN, target.top - CARD_HEIGHT - GAP)
    return { card: { left, top, width, maxHeight: target.top - GAP - MARGIN, side: 'above' }, scroll }
  }
  return { card: centred, scroll }
}
