import { expect, it } from 'vitest'
import { plainDigits } from './text'

it.each([
  ['٣٨٫٥', '38.5'],
  ['۰۹۹۱ ۲۳۴', '0991 234'],
  ['＋９９９．５', '+999.5'],
  ['38,5 C', '38,5 C'],
])('reads %s as %s', (typed, plain) => expect(plainDigits(typed)).toBe(plain))
