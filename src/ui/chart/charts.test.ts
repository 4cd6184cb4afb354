// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { setLang } from '@/i18n/displayLanguage'
import { chartSurface, drawBars, printedChart, series, type ChartSurface } from './charts'

it('names its series in the officer’s language on the screen and in English on paper', () => {
  const written: string[] = []
  // A pen that records what is written: every text measures 20 wide, any other method does
  // nothing, and properties such as colours can be set without effect.
  const pen = new Proxy(
    { measureText: () => ({ width: 20 }), fillText: (text: string) => written.push(text) },
    { get: (own, name) => Reflect.get(own, name) ?? (() => {}), set: () => true },
  )
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(pen as never)
  setLang('fr')
  const parts = [series('Symptomatic', '--chart-part'), series('No symptoms', '--chart')]
  const draw = (surface: ChartSurface) =>
    drawBars(surface, { bars: [{ label: '08', values: [1, 2] }], series: parts })

  draw(chartSurface(document.createElement('canvas'), 300, 190)!)
  expect(written).toEqual(expect.arrayContaining(['Symptomatiques', 'Aucun symptôme']))
  // Emptied in place, because the pen goes on writing into this same array.
  written.length = 0
  // The language is still French here, so the English names come from the printed surface.
  printedChart(draw, 148)
  expect(written).toEqual(expect.arrayContaining(['Symptomatic', 'No symptoms']))
})
