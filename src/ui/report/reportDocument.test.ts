import { expect, it } from 'vitest'
import { createReport, toPdfAscii } from './reportDocument'

const bars = (count: number) => Array.from({ length: count }, (_, at) => ({ label: `Row ${at}`, value: at }))

it.each([
  ['Fever ≥ 38.5°C'.toUpperCase(), 'FEVER >= 38.5deg C'],
  ['“a” — b…', '"a" - b...'],
  ['Title · Place', 'Title  Place'],
  ['Zoë Müller, Łukasz Đorđević', 'Zoe Muller, Lukasz Dordevic'],
  ['Zoe\u0308 ≠ 日 🌡 x', 'Zoe !=   x'],
  [null, ''],
  [0, '0'],
])('writes %j in the letters of the font', (value, text) => {
  expect(toPdfAscii(value)).toBe(text)
})

it('gives a long name a line of its own', async () => {
  const below = async (place: string) =>
    (
      await createReport({
        filters: [
          ['POE filter', place],
          ['Gender', 'All'],
        ],
      })
    ).cursor()
  const short = await below('Halden')
  expect(short).toBe(274)
  expect(await below('International Airport of the Western Lakes')).toBeGreaterThan(short + 8)
})

it('goes on at the top of a new page', async () => {
  const report = await createReport()
  report.setCursor(700)
  report.kpiGrid(bars(6))
  expect(report.cursor()).toBe(118)
  report.setCursor(700)
  report.section('With its list', 100)
  expect(report.cursor()).toBe(70)
  report.setCursor(780)
  report.table([['a', null]], { headers: ['One', 'Two'] })
  expect(report.cursor()).toBe(86)
  report.table([], { headers: ['Nothing'] })
  expect(report.cursor()).toBe(86)
  report.note('A sentence that goes on and on. '.repeat(300))
  report.barList(bars(3))
  expect(report.raw.getNumberOfPages()).toBe(5)
  expect(report.cursor()).toBeLessThan(792)
})
