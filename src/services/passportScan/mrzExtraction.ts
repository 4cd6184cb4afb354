/**
 * Finds the machine-readable zone in recognised text by the shape of its lines. Lines from both
 * inputs are cleaned and merged, then up to three of the best-scoring ones make the zone. Only
 * when no line scores does it search for a whole zone inside single lines, and at last in all
 * lines run together. Check digits aren't tested here, so a result is a proposal that still has to
 * be parsed.
 */
const LONGEST_LINE = 500
const LONGEST_TEXT = 50_000
const LINE_LENGTHS = [44, 36, 30]
/**
 * With 2, the ranges 42–46, 34–38 and 28–32 stay apart, so a line fits one length at most. With 3,
 * a line of 33 would fit both 36 and 30.
 */
const LENGTH_SLACK = 2
const LEAST_WINDOW_SCORE = 12

export interface MrzExtraction {
  mrz: string | null
  candidates: string[]
  strategy: string
}

/** What text recognition puts where a zone holds a capital or a filler. */
const MISREAD: Record<string, string> = {
  '<': '«〈＜‹–—‒−‐"‘’`',
  A: 'ÀÁÂÃÄÅÆ',
  C: 'Ç',
  E: 'ÈÉÊË',
  I: 'ÌÍÎÏ',
  N: 'Ñ',
  O: 'ÒÓÔÕÖØ',
  S: 'ß',
  T: 'Þ',
  U: 'ÙÚÛÜ',
  Y: 'Ý',
}
const MRZ_CHAR_MAP = new Map(
  Object.entries(MISREAD).flatMap(([meant, misread]) =>
    Array.from(misread, (character) => [character, meant]),
  ),
)

/**
 * Only runs of a to z are raised. Raising the whole line would turn 'ß' into 'SS' and lengthen it,
 * whereas the map puts a single 'S' there.
 */
const cleanMrzLine = (line: string): string =>
  Array.from(
    line
      .slice(0, LONGEST_LINE)
      .replace(/\s+/g, '')
      .replace(/[a-z]+/g, (letters) => letters.toUpperCase()),
    (character) => MRZ_CHAR_MAP.get(character) ?? character,
  ).join('')

const isMrzText = (line: string) => /^[A-Z0-9<]+$/.test(line)
const isNear = (line: string, length: number) => Math.abs(line.length - length) <= LENGTH_SLACK

/** How much a cleaned line looks like one of a machine-readable zone; 0 when it can't be one. */
function scoreMrzLine(line: string): number {
  if (!isMrzText(line)) return 0
  const fillers = line.split('<').length - 1
  const lengthScore = LINE_LENGTHS.includes(line.length)
    ? 8
    : LINE_LENGTHS.some((length) => isNear(line, length))
      ? 4
      : 0
  const openingScore = line.startsWith('P<') ? 6 : /^[VICA]</.test(line) ? 4 : 0
  // A lone filler earns nothing. The first passport line of the tests has 23 fillers, a full
  // length and 'P<', so 23 + 8 + 6 = 37; its second line has 5 + 8 = 13.
  return (fillers >= 2 ? fillers : 0) + lengthScore + openingScore
}

function fitMrzLength(line: string): string {
  const length = LINE_LENGTHS.find((fitting) => isNear(line, fitting))
  // A line of 43 gets one filler at its end, one of 46 loses two characters, and one near no
  // length stays as it is.
  return length ? line.padEnd(length, '<').slice(0, length) : line
}

const WINDOWS = [
  { openings: ['P<', 'V<'], lines: 2, length: 44 },
  { openings: ['P<', 'V<', 'I<'], lines: 2, length: 36 },
  { openings: ['I<', 'A<', 'C<'], lines: 3, length: 30 },
]

function* placesOf(opening: string, flat: string) {
  // Moves on by one character, so overlapping places are found too.
  for (let at = flat.indexOf(opening); at >= 0; at = flat.indexOf(opening, at + 1)) yield at
}

/** The stretch of a text without line breaks that looks most like a whole zone. */
function findMrzWindow(flat: string): string | null {
  // Starts one below the least score because the comparison is strict, which also keeps the
  // earlier of two equal zones.
  let best = { score: LEAST_WINDOW_SCORE - 1, zone: null as string | null }
  for (const { openings, lines, length } of WINDOWS) {
    for (const at of openings.flatMap((opening) => [...placesOf(opening, flat)])) {
      // The whole zone has to fit behind its opening: 88, 72 or 90 characters.
      if (flat.length - at < lines * length) continue
      const zone = Array.from({ length: lines }, (_, i) => flat.slice(at + i * length, at + (i + 1) * length))
      const score = zone.reduce((sum, line) => sum + scoreMrzLine(line), 0)
      if (score > best.score) best = { score, zone: zone.join('\n') }
    }
  }
  return best.zone
}

/** The recogniser reports most lines twice, in its list and in its text; each counts once. */
function distinctLines(lines: readonly string[], text: string): string[] {
  const all = text.length <= LONGEST_TEXT ? [...lines, ...text.split(/\r?\n/)] : lines
  // Cleaning comes before merging, so 'uto' and 'UTO' count once. Otherwise a line and its twin
  // could take two of the three places.
  return [...new Set(all.filter((line) => line.length <= LONGEST_LINE).map(cleanMrzLine))].filter(Boolean)
}

/** The machine-readable zone in what was recognised on a photo. */
export function extractMrz(lines: readonly string[], text: string): MrzExtraction {
  const collected = distinctLines(lines, text)
  if (!collected.length) return { mrz: null, candidates: [], strategy: 'no-input' }

  const candidates = collected.filter((line) => scoreMrzLine(line) > 0)
  if (candidates.length) {
    const best = [...candidates].sort((a, b) => scoreMrzLine(b) - scoreMrzLine(a)).slice(0, 3)
    // Filters the candidates again instead of using the sorted list, because the lines of a zone
    // have to stay in reading order.
    const picked = candidates.filter((line) => best.includes(line)).map(fitMrzLength)
    return { mrz: picked.join('\n'), candidates, strategy: `line-pick${picked.length}` }
  }

  for (const line of collected.filter(isMrzText)) {
    const mrz = findMrzWindow(line)
    if (mrz) return { mrz, candidates, strategy: 'concat-slice' }
  }
  const flat = collected.join('').replace(/[^A-Z0-9<]/g, '')
  const mrz = flat.length >= 60 ? findMrzWindow(flat) : null
  return { mrz, candidates, strategy: mrz ? 'window-flat' : 'no-mrz' }
}
