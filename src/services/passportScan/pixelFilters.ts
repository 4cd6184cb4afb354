/** Red, green, blue and alpha of one pixel after another, as a canvas gives them. */
export type Pixels = Uint8ClampedArray

const eachPixel = (pixels: Pixels, change: (at: number) => void) => {
  for (let at = 0; at < pixels.length; at += 4) change(at)
}

const paint = (pixels: Pixels, at: number, grey: number) => {
  pixels[at] = grey
  pixels[at + 1] = grey
  pixels[at + 2] = grey
}

const brightness = (pixels: Pixels, at: number) => (pixels[at]! + pixels[at + 1]! + pixels[at + 2]!) / 3

export function stretchContrast(pixels: Pixels): void {
  eachPixel(pixels, (at) => {
    for (let channel = at; channel < at + 3; channel += 1) {
      pixels[channel] = (pixels[channel]! - 128) * 1.45 + 132
    }
  })
}

export function toGrey(pixels: Pixels): void {
  eachPixel(pixels, (at) => {
    const luminance = 0.299 * pixels[at]! + 0.587 * pixels[at + 1]! + 0.114 * pixels[at + 2]!
    paint(pixels, at, Math.trunc(luminance))
  })
}

/** Black and white, parted a little below the photo's own mean brightness. */
export function toBlackAndWhite(pixels: Pixels): void {
  let sum = 0
  eachPixel(pixels, (at) => {
    sum += brightness(pixels, at)
  })
  const threshold = sum / (pixels.length / 4) - 8
  eachPixel(pixels, (at) => paint(pixels, at, brightness(pixels, at) > threshold ? 255 : 0))
}
