// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { placeCard } from './spotlightPlacement'
import { onTourEvent, runTour, showTourOnce, type TourEvent, type TourStep } from './tourBus'
import { maybeRunWelcomeTour, replayWelcomeTour } from './welcomeTour'

const events: TourEvent[] = []
let stop = () => {}
beforeEach(() => {
  localStorage.clear()
  events.length = 0
  stop = onTourEvent((event) => events.push(event))
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const labels = () => (events.at(-1)?.steps as TourStep[] | undefined)?.map((step) => step.ctaLabel)

describe('placeCard', () => {
  const target = (top: number, bottom: number) => ({ left: 100, width: 100, top, height: bottom - top })

  it.each([
    ['below', 800, target(100, 140), { top: 158 }, false],
    ['above', 800, target(660, 700), { top: 442 }, false],
    ['above, and asks to scroll', 800, target(660, 760), { top: 442 }, true],
    ['in the middle of a low screen', 320, target(140, 180), { top: 60 }, false],
    ['beside a hidden target', 800, { left: 0, top: 0, width: 0, height: 0 }, { top: 18, left: 16 }, true],
  ])('%s', (_, height, box, card, scroll) => {
    expect(placeCard(box, { width: 390, height })).toMatchObject({ card, scroll })
  })

  it('keeps to a narrow screen', () => {
    expect(placeCard(target(100, 140), { width: 300, height: 800 }).card).toMatchObject({
      width: 268,
      left: 16,
    })
  })
})

it('names the forward button after the place of the step', () => {
  runTour([{ title: 'One' }, { ctaLabel: 'Show me' }, {}])
  expect(labels()).toEqual(['Next', 'Show me', 'Got it'])
  runTour([])
  runTour('steps' as never)
  expect(events).toHaveLength(1)
})

it('shows a tip once for a device, and never when storage is blocked', () => {
  expect(showTourOnce('tip', { title: 'Tip' })).toBe(true)
  expect(showTourOnce('tip', { title: 'Tip' })).toBe(false)
  expect(showTourOnce('', { title: 'Tip' })).toBe(false)
  vi.stubGlobal('localStorage', undefined)
  expect(showTourOnce('other', { title: 'Tip' })).toBe(false)
  expect(events).toHaveLength(1)
})

it('welcomes once a version, and once more after a replay', () => {
  vi.useFakeTimers()
  expect(maybeRunWelcomeTour()).toBe(true)
  expect(events).toHaveLength(0)
  vi.advanceTimersByTime(1200)
  expect(labels()).toHaveLength(5)
  expect(maybeRunWelcomeTour()).toBe(false)

  replayWelcomeTour()
  expect(events).toHaveLength(2)
  expect(maybeRunWelcomeTour()).toBe(true)
})
