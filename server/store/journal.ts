import {
  closeSync,
  existsSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  writeSync,
} from 'node:fs'
import { dirname } from 'node:path'

const LINE_END = 0x0a

/** Whole lines only: a crash in the middle of a write leaves a last line without its end. */
function readLines(file: string): { lines: unknown[]; length: number } {
  const lines: unknown[] = []
  if (!existsSync(file)) return { lines, length: 0 }
  const bytes = readFileSync(file)
  let start = 0
  for (let end = bytes.indexOf(LINE_END); end !== -1; end = bytes.indexOf(LINE_END, start)) {
    lines.push(JSON.parse(bytes.toString('utf8', start, end)))
    start = end + 1
  }
  return { lines, length: start }
}

function writeWhole(descriptor: number, text: string, position: number): number {
  const bytes = Buffer.from(text)
  let written = 0
  while (written < bytes.length)
    written += writeSync(descriptor, bytes, written, bytes.length - written, position + written)
  return position + written
}

const asLine = (entry: unknown) => `${JSON.stringify(entry)}\n`

/** A file of JSON lines that only grows. An entry is kept whole or not at all. */
export function openJournal(file: string) {
  mkdirSync(dirname(file), { recursive: true })
  const { lines, length: known } = readLines(file)
  let length = known
  let descriptor = openSync(file, existsSync(file) ? 'r+' : 'w+', 0o600)
  ftruncateSync(descriptor, length)

  return {
    /** What the file held when it was opened. */
    entries: lines,

    append(entry: unknown): void {
      try {
        length = writeWhole(descriptor, asLine(entry), length)
      } catch (error) {
        ftruncateSync(descriptor, length)
        throw error
      }
    },

    /** Puts a shorter history in place of the whole file. */
    rewrite(entries: Iterable<unknown>): void {
      const next = `${file}.new`
      const draft = openSync(next, 'w', 0o600)
      let end = 0
      for (const entry of entries) end = writeWhole(draft, asLine(entry), end)
      fsyncSync(draft)
      closeSync(draft)
      renameSync(next, file)
      closeSync(descriptor)
      descriptor = openSync(file, 'r+')
      length = end
    },

    /** A late request finds no file any more, not the one that took over its number. */
    close(): void {
      closeSync(descriptor)
      descriptor = -1
    },
  }
}
