// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { dropStrayTaps } from './doubleTap'

let now = 0
/** What lies where the finger was. */
let there: Element
let pressed: string[] = []

beforeAll(() => {
  document.elementFromPoint = () => there
  dropStrayTaps()
  document.addEventListener('click', ({ target }) => pressed.push((target as Element).textContent!))
})
beforeEach(() => {
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  now += 10_000
  pressed = []
})

/** Shows a control in place of what was there. */
function show(words: string): HTMLButtonElement {
  document.body.innerHTML = `<button>${words}</button>`
  return (there = document.body.querySelector('button')!)
}

/** `at` is when it was made, where the page takes it in later. */
function send(
  type: string,
  target: Element,
  { at = now, ...about }: PointerEventInit & { at?: number } = {},
) {
  const event = new PointerEvent(type, {
    clientX: 100,
    detail: type === 'click' ? 1 : 0,
    bubbles: true,
    cancelable: true,
    ...about,
  })
  Object.defineProperty(event, 'timeStamp', { value: at })
  target.dispatchEvent(event)
}
/** As Safari tells of it: the click names neither the finger, nor how many it was. */
function tap(target: Element, { clientX = 100, at = now } = {}): void {
  send('pointerdown', target, { pointerType: 'touch', clientX, at })
  now += 60
  send('click', target, { clientX, at: at + 60 })
}
function doubleClick(target: Element, detail: number): void {
  send('pointerdown', target, { pointerType: 'mouse' })
  send('click', target, { pointerType: 'mouse', detail })
}

it.each([
  [40, 8, ['Save']],
  [400, 8, ['Save']],
  [600, 8, ['Save', 'Delete']],
  [40, 39, ['Save', 'Delete']],
])('what has come there is pressed only later or elsewhere: %i ms, %i px', (pauseMs, px, expected) => {
  tap(show('Save'))
  now += pauseMs
  tap(show('Delete'), { clientX: 100 + px })
  expect(pressed).toEqual(expected)
})

it('a nervous finger goes on until it rests, also on a busy button and on a slow page', () => {
  const save = show('Save')
  tap(save)
  save.disabled = true
  for (let hammered = 0; hammered < 3; hammered += 1) {
    now += 300
    send('pointerdown', save, { pointerType: 'touch' })
  }
  now += 300
  tap(show('Delete'))
  now += 300
  tap(there)
  const at = now + 100
  now += 900
  tap(there, { at })
  now += 300
  tap(there)
  expect(pressed).toEqual(['Save'])
})

it('a second press that is told before the first click is the second all the same', () => {
  const save = show('Save')
  send('pointerdown', save)
  now += 100
  send('pointerdown', save)
  send('click', save)
  send('click', show('Delete'))
  expect(pressed).toEqual(['Save'])
})

it('a button that stays says what it means, whatever it counts', () => {
  const button = show('Show')
  for (const words of ['Show 12', 'Show 8', 'Hide']) {
    tap(button)
    button.textContent = words
  }
  tap(button)
  expect(pressed).toEqual(['Show', 'Show 12', 'Show 8'])
})

it('a neighbour is meant where the first still stands', () => {
  const first = show('1')
  tap(first)
  tap(document.body.appendChild(document.createElement('button')), { clientX: 130 })
  expect(pressed).toEqual(['1', ''])
})

it('keys, programs and screen readers are never second', () => {
  tap(show('Save'))
  send('click', show('Key'), { detail: 0 })
  show('Program').click()
  now += 600
  send('click', show('Screen reader'))
  expect(pressed).toEqual(['Save', 'Key', 'Program', 'Screen reader'])
})

it('a label passes its click on to its field, wherever it is by then', () => {
  document.body.innerHTML = '<label>Name<input></label>'
  const field = document.querySelector('input')!
  tap(field.parentElement!)
  there = document.body
  pressed = []
  send('click', field)
  expect(pressed).toEqual([''])
})

it('a mouse clicks as fast as it likes, and its double click is one', () => {
  doubleClick(show('Save'), 1)
  doubleClick(show('Next'), 1)
  doubleClick(show('Delete'), 2)
  expect(pressed).toEqual(['Save', 'Next'])
})
