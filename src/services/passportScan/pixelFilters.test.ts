/*
 * Checks the pixel filters and the framing of copies against results worked out by hand.
 */
import { expect, it } from 'vitest'
import { copyFrame } from './photoCopies'
import { stretchContrast, toBlackAndWhite, toGrey } from './pixelFilters'

// In the first pixel, contrast takes 10 to -39.1, clamped to 0, and 250 to 308.9, clamped to 255.
// For black and white, the brightnesses 129.3 and 50 give a threshold of 81.7.
it.each([
  ['contrast', stretchContrast, [0, 132, 255, 7, 91, 19, 0, 9]],
  ['grey', toGrey, [106, 106, 106, 7, 59, 59, 59, 9]],
  ['black and white', toBlackAndWhite, [255, 255, 255, 7, 0, 0, 0, 9]],
])('%s changes the colours and leaves the transparency', (_, filter, expected) => {
  // Made anew for each case, because the filters write into it.
  const pixels = new Uint8ClampedArray([10, 128, 250, 7, 100, 50, 0, 9])
  filter(pixels)
  expect([...pixels]).toEqual(expected)
})

it.each([
  ['contrast', { width: 4000, height: 3000 }, { top: 0, shown: 3000, width: 2000, height: 1500 }],
  ['contrast', { width: 800, height: 600 }, { top: 0, shown: 600, width: 800, height: 600 }],
  ['crop-bottom', { width: 4000, height: 2500 }, { top: 1450, shown: 1050, width: 2000, height: 525 }],
] as const)('frames the %s copy of %o', (variant, size, frame) => {
  expect(copyFrame(size, variant)).toEqual(frame)
})
