import { emitPageEvent, onPageEvent, type PageEvents } from '@/core/pageEvents'
import { writeText } from '@/core/storage'

export interface TourStep {
  selector: string | null
  elementId: string | null
  title: string
  body: string
  icon: string | null
  ctaLabel: string
  placement: string
}

export type TourEvent = PageEvents['tour-event']

const completed = (step: Partial<TourStep>, position: number, steps: readonly unknown[]): TourStep => ({
  selector: step.selector || null,
  elementId: step.elementId || null,
  title: step.title || '',
  body: step.body || '',
  icon: step.icon || null,
  ctaLabel: step.ctaLabel || (position === steps.length - 1 ? 'Got it' : 'Next'),
  placement: step.placement || 'auto',
})

export function runTour(steps: readonly Partial<TourStep>[]): void {
  if (!Array.isArray(steps) || steps.length === 0) return
  emitPageEvent('tour-event', { type: 'run', steps: steps.map(completed) })
}

/** Blocked storage counts as seen: better no tip than the same tip every time. */
function wasSeen(mark: string): boolean {
  try {
    return globalThis.localStorage.getItem(mark) === '1'
  } catch {
    return true
  }
}

/** Shows a tip once for each device; tells whether it was shown now. */
export function showTourOnce(id: string, step: Partial<TourStep>): boolean {
  const mark = `tour.seen.${id}`
  if (!id || wasSeen(mark)) return false
  runTour([step])
  writeText(mark, '1')
  return true
}

/** Listens until the returned function is called. */
export const onTourEvent = (listener: (event: TourEvent) => void): (() => void) =>
  onPageEvent('tour-event', (event) => {
    try {
      listener(event)
    } catch {
      // a listener's failure is its own
    }
  })
