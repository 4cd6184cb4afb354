/*
 * Makes a cropped or filtered copy of a photo for the recogniser. copyFrame works out the source
 * strip and the target size; _enhanceVariant then loads the photo, draws that strip, filters its
 * pixels and encodes the canvas. A copy that can't be made comes back as null, on which the sweep
 * skips the variant. If only the filter fails, the unfiltered copy is still used.
 */
import { messageOf } from '@/core/errors'
import { stretchContrast, toBlackAndWhite, toGrey, type Pixels } from './pixelFilters'

export type CopyVariant = 'crop-bottom' | 'contrast' | 'grayscale' | 'binarize'

const LONGEST_SIDE = 2000
const JPEG_QUALITY = 0.92

/**
 * 'crop-bottom' has no entry, since drawing the lower strip already does its work.
 */
const FILTERS: Partial<Record<CopyVariant, (pixels: Pixels) => void>> = {
  contrast: stretchContrast,
  grayscale: toGrey,
  binarize: toBlackAndWhite,
}

interface Size {
  width: number
  height: number
}

/** Which part of the photo the copy shows, and how large. */
export function copyFrame(
  { width, height }: Size,
  variant: CopyVariant,
): Size & { top: number; shown: number } {
  if (variant === 'crop-bottom') {
    // For a photo of 4000 × 2500 the strip starts at 1450 and shows the remaining 1050 rows. Its
    // width is halved to 2000, so its height becomes 525.
    const top = Math.trunc(height * 0.58)
    const shown = height - top
    const copyWidth = Math.min(LONGEST_SIDE, width)
    return { top, shown, width: copyWidth, height: Math.round((copyWidth * shown) / width) }
  }
  // Capped at 1, so a small photo is never enlarged: 4000 × 3000 is halved, 800 × 600 stays.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return { top: 0, shown: height, width: Math.round(width * scale), height: Math.round(height * scale) }
}

async function loadImage(source: string): Promise<HTMLImageElement> {
  const image = new Image()
  // Has to be set before the source, which starts the loading. A foreign image loaded without it
  // would taint the canvas, and reading its pixels or encoding it would throw.
  image.crossOrigin = 'anonymous'
  image.src = source
  // Waits for the decoded picture, because the natural sizes aren't reliable earlier, and rejects
  // when the image can't be read.
  await image.decode()
  return image
}

function makeCanvas({ width, height }: Size): OffscreenCanvas | HTMLCanvasElement {
  if (typeof OffscreenCanvas === 'function') return new OffscreenCanvas(width, height)
  return Object.assign(document.createElement('canvas'), { width, height })
}

const readAsDataUrl = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result)))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('unreadable image')))
    reader.readAsDataURL(blob)
  })

async function encodeJpeg(canvas: OffscreenCanvas | HTMLCanvasElement): Promise<string | null> {
  try {
    const dataUrl =
      'convertToBlob' in canvas
        ? await readAsDataUrl(await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY }))
        : canvas.toDataURL('image/jpeg', JPEG_QUALITY)
    // Drops everything up to the comma, leaving bare base64. A canvas without area gives 'data:,'
    // and so null.
    return dataUrl.slice(dataUrl.indexOf(',') + 1) || null
  } catch (error) {
    console.warn('[passportScan] canvas encode failed:', messageOf(error))
    return null
  }
}

/** A copy of the photo that is easier to read, as base64 JPEG; null when it can't be made. */
export async function _enhanceVariant(photo: string, variant: CopyVariant): Promise<string | null> {
  try {
    const image = await loadImage(photo)
    const original = { width: image.naturalWidth, height: image.naturalHeight }
    const { top, shown, width, height } = copyFrame(original, variant)
    const canvas = makeCanvas({ width, height })
    const filter = FILTERS[variant]
    const context = canvas.getContext('2d', { willReadFrequently: Boolean(filter) }) as
      CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D | null
    if (!context) return null
    context.drawImage(image, 0, top, original.width, shown, 0, 0, width, height)
    try {
      if (filter) {
        // This is a copy of the pixels, so the filtered values show only once they are put back.
        const picture = context.getImageData(0, 0, width, height)
        filter(picture.data)
        context.putImageData(picture, 0, 0)
      }
    } catch (error) {
      console.warn('[passportScan] enhance variant failed:', variant, messageOf(error))
    }
    return await encodeJpeg(canvas)
  } catch (error) {
    console.warn('[passportScan] _enhanceVariant outer-throw:', variant, messageOf(error))
    return null
  }
}
