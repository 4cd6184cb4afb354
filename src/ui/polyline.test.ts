import { expect, it } from 'vitest'
import { pointsText, seriesPoints } from './polyline'

const AREA = { width: 210, height: 60, inset: 6 }

it.each([
  ['a week', [0, 5, undefined, '10'], '6.0,54.0 72.0,30.0 138.0,54.0 204.0,6.0'],
  ['one day', [7], '6.0,6.0'],
  ['nothing but zeros', [0, 0], '6.0,54.0 204.0,54.0'],
  ['no days', [], ''],
])('draws %s', (_name, values, points) => {
  expect(pointsText(seriesPoints(values, AREA))).toBe(points)
})
