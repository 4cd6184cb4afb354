export interface DrawingArea {
  width: number
  height: number
  /** Kept free on every side. */
  inset: number
}

export interface Point {
  x: string
  y: string
}

/** A series as points from left to right, the largest value (at least 1) at the top. */
export function seriesPoints(values: readonly unknown[], { width, height, inset }: DrawingArea): Point[] {
  const numbers = values.map((value) => Number(value) || 0)
  const largest = Math.max(1, ...numbers)
  const steps = Math.max(numbers.length - 1, 1)
  return numbers.map((value, at) => ({
    x: (inset + (at / steps) * (width - 2 * inset)).toFixed(1),
    y: (height - inset - (value / largest) * (height - 2 * inset)).toFixed(1),
  }))
}

/** For the `points` of an SVG polyline. */
export const pointsText = (points: readonly Point[]): string =>
  points.map(({ x, y }) => `${x},${y}`).join(' ')
