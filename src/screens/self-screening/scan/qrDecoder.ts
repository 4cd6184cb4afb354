export type QrDecoder = (pixels: ImageData) => string | null

let loading: Promise<QrDecoder | null> | undefined

async function load(): Promise<QrDecoder | null> {
  try {
    const { default: read } = await import('jsqr')
    return ({ data, width, height }) =>
      read(data, width, height, { inversionAttempts: 'attemptBoth' })?.data || null
  } catch {
    // The next one who asks may have a network.
    loading = undefined
    return null
  }
}

/** Loaded at its first use, once for the page; null when it cannot be had. */
export const loadQrDecoder = (): Promise<QrDecoder | null> => (loading ??= load())

export function newSurface() {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d', { willReadFrequently: true })
  return { canvas, context }
}

/** Beyond this a photo only costs memory: phones take pictures of fifty million pixels. */
const LONGEST_SIDE = 1600

/** The text of the QR code on a photo; null when there is none to be read. */
export async function readPhoto(dataUrl: string, decode: QrDecoder): Promise<string | null> {
  const image = new Image()
  image.src = dataUrl
  await image.decode()
  const { canvas, context } = newSurface()
  const scale = Math.min(1, LONGEST_SIDE / Math.max(image.naturalWidth, image.naturalHeight))
  canvas.width = Math.round(image.naturalWidth * scale)
  canvas.height = Math.round(image.naturalHeight * scale)
  if (!context || !canvas.width) return null
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return decode(context.getImageData(0, 0, canvas.width, canvas.height))
}
