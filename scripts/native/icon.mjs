import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'

/* The application's icon, in every size that the projects have pictures of. */

const WHITE = [255, 255, 255]
const NAVY = [11, 37, 69]
const GREEN = [0, 133, 123]

/** The shield is two wide and this high; its tip at the top is the origin. */
const HEIGHT = 2.3

function isInShield(x, y) {
  const aside = Math.abs(x)
  return aside <= 1 && y >= 0.36 * aside ** 1.6 && y <= HEIGHT - 1.1 * aside ** 1.5
}

function colourAt(x, y, ground) {
  if (!isInShield(x, y)) return ground
  if (!isInShield(x / 0.84, (y - 0.18) / 0.84)) return NAVY
  const [aside, away] = [Math.abs(x), Math.abs(y - 1.1)]
  return Math.min(aside, away) <= 0.17 && Math.max(aside, away) <= 0.52 ? GREEN : WHITE
}

const POINTS = [0.125, 0.375, 0.625, 0.875]

/** Red, green, blue and opacity of the pixel at this place from the shield's middle, mixed from points in it. */
function pixelAt(left, top, unit, ground) {
  const sum = [0, 0, 0]
  let covered = 0
  for (const down of POINTS)
    for (const right of POINTS) {
      const colour = colourAt((left + right) / unit, (top + down) / unit + HEIGHT / 2, ground)
      if (!colour) continue
      covered += 1
      for (const part of [0, 1, 2]) sum[part] += colour[part]
    }
  return [...sum.map((part) => part / (covered || 1)), (covered / POINTS.length ** 2) * 255]
}

function chunk(name, data) {
  const body = Buffer.concat([Buffer.from(name), data])
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, check])
}

/**
 * A PNG picture of the same size and kind as the given one, with the icon in its middle, `share` of the shorter
 * side high: on white, or on nothing where the given one has transparency.
 */
export function drawnOver(picture, share) {
  const header = picture.subarray(16, 29)
  const [width, height] = [header.readUInt32BE(0), header.readUInt32BE(4)]
  const isTransparent = header[9] === 6
  const bytes = isTransparent ? 4 : 3
  const high = Math.min(width, height) * share
  const isNear = (place) => Math.abs(place) <= high / 2 + 1

  // Each row begins with a byte that says how it is packed: not at all.
  const rows = Array.from({ length: height }, (_, y) => {
    const row = Buffer.alloc(1 + width * bytes, isTransparent ? 0 : 255).fill(0, 0, 1)
    const [left, top] = [-width / 2, y - height / 2]
    for (let x = 0; x < width && isNear(top); x += 1) {
      if (!isNear(left + x)) continue
      const pixel = pixelAt(left + x, top, high / HEIGHT, isTransparent ? null : WHITE)
      row.set(pixel.slice(0, bytes), 1 + x * bytes)
    }
    return row
  })
  return Buffer.concat([
    picture.subarray(0, 8),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** How much of each picture the icon takes. Android cuts the foreground to a shape of the phone's own. */
const SHARES = [
  [/ic_launcher(_round)?\.png$/, 0.95],
  [/ic_launcher_foreground\.png$/, 0.5],
  [/AppIcon.*\.png$/, 0.7],
  [/splash.*\.png$/, 0.25],
]

/** Draws the icon over the toolkit's in a new project. */
export function drawIcons(project) {
  for (const file of readdirSync(project, { recursive: true })) {
    const [, share] = SHARES.find(([name]) => name.test(file)) ?? []
    const path = join(project, file)
    if (share) writeFileSync(path, drawnOver(readFileSync(path), share))
  }
}
