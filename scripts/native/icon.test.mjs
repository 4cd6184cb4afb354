/*
 * Gives `drawnOver` a bare header, then unpacks the picture it returns to compare one corner pixel
 * and one middle pixel.
 */
import { inflateSync } from 'node:zlib'
import { expect, it } from 'vitest'
import { drawnOver } from './icon.mjs'

const SIZE = 20
const [OPAQUE, TRANSPARENT] = [2, 6]

/** The beginning of a picture, up to its header. */
function pictureOf(kind) {
  const picture = Buffer.alloc(33)
  picture.write('\x89PNG\r\n\x1a\n', 'latin1')
  picture.writeUInt32BE(SIZE, 16)
  picture.writeUInt32BE(SIZE, 20)
  // Bit depth goes to byte 24 and the kind to byte 25, which `drawnOver` reads as `header[9]`.
  picture.set([8, kind], 24)
  return picture
}

it.each([
  [OPAQUE, [255, 255, 255], [0, 133, 123]],
  [TRANSPARENT, [0, 0, 0, 0], [0, 133, 123, 255]],
])('puts the icon in the middle of a picture of the kind %i', (kind, corner, middle) => {
  const drawn = drawnOver(pictureOf(kind), 0.9)
  expect(drawn.subarray(16, 29)).toEqual(pictureOf(kind).subarray(16, 29))
  const rows = inflateSync(drawn.subarray(drawn.indexOf('IDAT') + 4))
  // Skips each row's leading byte: opaque (10, 10) starts at 10 * 61 + 1 + 30 = 641.
  const pixelAt = (x, y) =>
    [...rows.subarray(y * (1 + SIZE * corner.length) + 1 + x * corner.length)].slice(0, corner.length)
  expect(pixelAt(0, 0)).toEqual(corner)
  expect(pixelAt(SIZE / 2, SIZE / 2)).toEqual(middle)
})
