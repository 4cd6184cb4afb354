import { describe, expect, it } from 'vitest'
import { placePanel, usableHeight } from './selectPlacement'

const phone = { width: 360, height: 640, keyboardHeight: 0 }

describe('placePanel', () => {
  it.each([
    [
      'below a control high on a phone',
      { top: 100, bottom: 148, left: 20, width: 320 },
      phone,
      { left: 12, width: 336, top: 148, maxHeight: 280 },
    ],
    [
      'above a control low on a phone',
      { top: 552, bottom: 600, left: 20, width: 320 },
      phone,
      { left: 12, width: 336, top: 272, maxHeight: 280 },
    ],
    [
      'kept on a wide screen',
      { top: 100, bottom: 148, left: 900, width: 200 },
      { width: 1024, height: 768, keyboardHeight: 0 },
      { left: 736, width: 280, top: 148, maxHeight: 280 },
    ],
    [
      'clear of the soft keyboard',
      { top: 300, bottom: 348, left: 20, width: 320 },
      { ...phone, visibleHeight: 380 },
      { left: 12, width: 336, top: 20, maxHeight: 280 },
    ],
  ])('%s', (_, control, viewport, place) => {
    expect(placePanel(control, viewport)).toEqual(place)
  })
})

it.each([
  ['the keyboard shrinks the view', { height: 800, visibleHeight: 500, keyboardHeight: 300 }, 500],
  ['the keyboard lies over the view', { height: 800, visibleHeight: 800, keyboardHeight: 300 }, 500],
  ['a browser bar is no keyboard', { height: 800, visibleHeight: 720, keyboardHeight: 0 }, 800],
  ['hardly anything is left', { height: 300, visibleHeight: 300, keyboardHeight: 280 }, 120],
])('usable height when %s', (_, viewport, height) => {
  expect(usableHeight(viewport)).toBe(height)
})
