// @vitest-environment happy-dom
import { afterEach, expect, it } from 'vitest'
import { coverPage, goBeneath } from './coverPage'

afterEach(() => document.body.replaceChildren())

const byId = (id: string) => document.getElementById(id)!
/**
 * The ids come in document order, whatever order the elements were covered in.
 */
const inert = () => [...document.querySelectorAll('[inert]')].map((element) => element.id)

it('gives the page to one layer, also when a second covers the first', () => {
  document.body.innerHTML = `
    <div id="app">
      <div id="screen"><button id="save">Save</button></div>
      <ion-modal id="sheet"></ion-modal>
      <div id="sign-in"><input id="login" autofocus></div>
      <div id="reset" tabindex="-1"></div>
    </div>
    <div id="beside"></div>`
  byId('save').focus()

  const uncoverSignIn = coverPage(byId('sign-in'), { hideOverlays: true })
  // `app` is missing because it contains the layer: only siblings on the way up to the body are
  // covered, and `save` is out of reach through `screen`.
  expect(inert()).toEqual(['screen', 'sheet', 'reset', 'beside'])
  expect(byId('sheet').className).toContain('beneath-cover')
  expect(document.activeElement).toBe(byId('login'))

  // The first layer made `reset` inert, and it could not take the focus while it stayed so.
  byId('reset').removeAttribute('inert')
  const uncoverReset = coverPage(byId('reset'))
  expect(inert()).toEqual(['screen', 'sheet', 'sign-in', 'beside'])

  uncoverReset()
  // `sign-in` has to lose `inert` before the focus goes back, while the rest stays covered by the
  // first layer.
  expect(document.activeElement).toBe(byId('login'))
  uncoverSignIn()
  expect(inert()).toEqual([])
  expect(byId('sheet').className).toBe('')
  expect(document.activeElement).toBe(byId('save'))
})

it('takes a sheet that was on its way when the page was hidden beneath, and gives it back', () => {
  document.body.innerHTML = '<div id="screen"></div><div id="lock" tabindex="-1"></div>'
  const unlock = coverPage(byId('lock'), { hideOverlays: true })
  const sheet = document.body.appendChild(document.createElement('ion-modal'))
  sheet.id = 'sheet'
  // The sheet came after the page was covered, so only this call adds it to what `unlock` gives
  // back.
  goBeneath(sheet)
  expect(inert()).toEqual(['screen', 'sheet'])
  expect(sheet.className).toContain('beneath-cover')
  unlock()
  expect([inert(), sheet.className]).toEqual([[], ''])
})
