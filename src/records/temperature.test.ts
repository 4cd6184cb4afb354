import { expect, it } from 'vitest'
import { declaredCelsius, isDeclaredFever } from './temperature'

it.each<[string | null, number | null, boolean]>([
  ['38.0 C', 38, true],
  ['36,8 C', 36.8, false],
  ['37.9', 37.9, false],
  ['100.4 F', 38, true],
  ['98.6°F', 37, false],
  ['day 2 of a fever, 38,5 °C', 38.5, true],
  ['368 C', 36.8, false],
  ['385', 38.5, true],
  ['1004 F', 38, true],
  ['38.2, after 400 mg of paracetamol', 38.2, true],
  ['none', null, false],
  [null, null, false],
])('a traveller who declares "%s" has %s °C', (text, celsius, isFever) => {
  expect(declaredCelsius(text)).toBe(celsius)
  expect(isDeclaredFever(text)).toBe(isFever)
})
