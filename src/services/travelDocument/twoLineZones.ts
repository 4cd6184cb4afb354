import type { IdentityReading } from './document'
import { zoneDoubts } from './doubts'
import { normaliseSex } from './identity'
import { code, field, flatMrz, isNameField, mrzDateToIso, mrzLines, readMrzNames } from './mrzFields'

type LinePair = [first: string, second: string]

/** Passports and two-line cards share their second line. */
function readZone(format: 'TD3' | 'TD2', [first, second]: LinePair): IdentityReading | null {
  const names = readMrzNames(first.slice(5))
  if (!names) return null
  const last = second.length
  const nationality_iso3 = code(field(second, 11, 13)) || code(field(first, 3, 5))
  return {
    format,
    ...names,
    sex: normaliseSex(field(second, 21)),
    dob_iso: mrzDateToIso(field(second, 14, 19), false),
    nationality_iso3: format === 'TD3' ? nationality_iso3 : code(field(second, 11, 13)),
    passport_no: code(field(second, 1, 9)),
    expiry_iso: mrzDateToIso(field(second, 22, 27), true),
    doubts: zoneDoubts({
      nameField: first.slice(5),
      nationality: nationality_iso3,
      checked: {
        passport_no: [field(second, 1, 9), field(second, 10)],
        dob_iso: [field(second, 14, 19), field(second, 20)],
        expiry_iso: [field(second, 22, 27), field(second, 28)],
      },
      composite: [
        field(second, 1, 10) + field(second, 14, 20) + field(second, 22, last - 1),
        field(second, last),
      ],
    }),
  }
}

const startsPassport = (line: string) => line.startsWith('P') && isNameField(line.slice(5))

function neighbours(lines: string[], shortest: number): LinePair | null {
  const fits = (line = '') => line.length >= shortest && line.length <= 44
  const at = lines.findIndex((line, i) => fits(line) && fits(lines[i + 1]) && startsPassport(line))
  return at < 0 ? null : [lines[at]!.padEnd(44, '<'), lines[at + 1]!.padEnd(44, '<')]
}

/** A sex and an expiry date where a second line has them, which a window over other text hardly shows. */
const looksLikeSecondLine = (line: string) =>
  /[MFX<]/.test(field(line, 21)) && (field(line, 22, 28).match(/\d/g)?.length ?? 0) >= 5

/** A zone whose line breaks are lost or misplaced: 88 characters from where a passport's first line begins. */
function runTogether(text: string): LinePair | null {
  const flat = flatMrz(text)
  for (const opening of [/P</g, /P(?=[A-Z<][A-Z]{3})/g]) {
    for (const { index } of flat.matchAll(opening)) {
      const first = flat.slice(index, index + 44)
      const second = flat.slice(index + 44, index + 88)
      if (second.length === 44 && startsPassport(first) && looksLikeSecondLine(second)) return [first, second]
    }
  }
  return null
}

/** Passport booklet: two lines of 44 characters. */
export function parseMrzTd3(text: string): IdentityReading | null {
  const lines = mrzLines(text).filter((line) => line.length >= 30)
  const pair = neighbours(lines, 44) ?? neighbours(lines, 38) ?? runTogether(text)
  return pair && readZone('TD3', pair)
}

/** The French identity card of before 2021 has lines as long, with other things in other places. */
const isOldFrenchCard = (first: string) => first.startsWith('IDFRA')

/** Two lines of 36 characters. */
export function parseMrzTd2(text: string): IdentityReading | null {
  const [first, second] = mrzLines(text).filter((line) => line.length === 36)
  if (!first || !second || !isNameField(first.slice(5)) || isOldFrenchCard(first)) return null
  return readZone('TD2', [first, second])
}
