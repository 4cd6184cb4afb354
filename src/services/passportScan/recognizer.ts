import { messageOf } from '@/core/errors'
import { makePluginSandbox } from '@/plugins/_base'
import { CAPABILITY_KEYS } from '@/plugins/capabilities'
import { loadService } from '@/plugins/platform'

export interface RecognizedText {
  ok: true
  text: string
  lines: string[]
  blocks: number
}
export type Recognition = RecognizedText | { ok: false; reason: string }

const PHOTO_TIMEOUT_MS = 12_000
const COPY_TIMEOUT_MS = 4000

const service = makePluginSandbox({
  name: 'textRecognition',
  importer: async () => {
    const module = await loadService('textRecognition')
    return typeof module?.TextRecognition.recognizeImage === 'function' ? module : null
  },
  settingsKey: CAPABILITY_KEYS.MRZ,
  tavrin: true,
})

const failed = (reason: string): Recognition => ({ ok: false, reason })
const NOT_NATIVE = { fallback: failed('not-native') }

async function within<Answer>(milliseconds: number, answer: Promise<Answer>): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const expiry = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('ocr-timeout')), milliseconds)
  })
  try {
    return await Promise.race([answer, expiry])
  } finally {
    clearTimeout(timer)
  }
}

const isText = (value: unknown): value is string => typeof value === 'string'

function readAnswer(answer: unknown): Recognition {
  if (!answer || typeof answer !== 'object') return failed('malformed-response')
  const { ok, reason, text, lines, blocks } = answer as Record<string, unknown>
  if (ok !== true) return failed(reason ? String(reason) : 'ocr-failed')
  return {
    ok,
    text: isText(text) ? text : '',
    lines: Array.isArray(lines) ? lines.filter(isText) : [],
    blocks: Number.isFinite(blocks) ? Number(blocks) : 0,
  }
}

/** Reads a photo as it was taken. A recogniser that fails at this is one that the gateway should pause. */
export async function recognizePhoto(path: string, rotation: number): Promise<Recognition> {
  if (!path) return failed('missing-path')
  return service.run(
    async ({ TextRecognition }) =>
      readAnswer(await within(PHOTO_TIMEOUT_MS, TextRecognition.recognizeImage({ path, rotation }))),
    NOT_NATIVE,
  )
}

/** Reads a processed copy, base64 JPEG. Copies may well be unreadable, so failures stay in here. */
export async function recognizeJpeg(bytes: string, rotation: number): Promise<Recognition> {
  if (!bytes) return failed('missing-bytes')
  return service.run(async ({ TextRecognition }) => {
    if (typeof TextRecognition.recognizeBytes !== 'function') return failed('bytes-unsupported')
    try {
      return readAnswer(await within(COPY_TIMEOUT_MS, TextRecognition.recognizeBytes({ bytes, rotation })))
    } catch (error) {
      return failed(messageOf(error) || 'ocr-error')
    }
  }, NOT_NATIVE)
}

/** After failures in a row the gateway leaves the recogniser alone for some minutes. */
export const isRecognizerPaused = (): boolean => service.breakerState().tripped

/** A recogniser that can't say whether it is available gets its chance. */
export const isRecognizerAvailable = (): Promise<boolean> =>
  service.run(
    async ({ TextRecognition }) => {
      try {
        return Boolean((await TextRecognition.isAvailable()).available)
      } catch {
        return true
      }
    },
    { fallback: false },
  )
