import { Capacitor } from '@capacitor/core'
import { CapacitorPluginMlKitTextRecognition as Recognizer } from '@pantrist/capacitor-plugin-ml-kit-text-recognition'
import type { TextRecognitionPlugin } from './deviceServices'

/** The recogniser knows upright pictures and quarter turns. */
const QUARTER_TURN = 90

async function recognise(base64Image: string, rotation: number) {
  if (rotation % QUARTER_TURN !== 0) return { ok: false, reason: 'rotation-unsupported' }
  const { text, blocks } = await Recognizer.detectText({ base64Image, rotation })
  const lines = blocks.flatMap((block) => block.lines.map((line) => line.text))
  return { ok: true, text, lines, blocks: blocks.length }
}

async function readFile(path: string): Promise<string> {
  const answer = await fetch(Capacitor.convertFileSrc(path))
  const file = await answer.blob()
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result)))
    reader.addEventListener('error', () => reject(reader.error))
    reader.readAsDataURL(file)
  })
}

/** The recogniser takes the picture itself; a photo may come as a file or as a data URL. */
async function recognizeImage({ path, rotation }: { path: string; rotation: number }) {
  const dataUrl = path.startsWith('data:') ? path : await readFile(path)
  return recognise(dataUrl.slice(dataUrl.indexOf(',') + 1), rotation)
}

export const TextRecognition: TextRecognitionPlugin = {
  recognizeImage,
  recognizeBytes: ({ bytes, rotation }) => recognise(bytes, rotation),
  // The plugin is only loaded where the shell has it.
  isAvailable: async () => ({ available: true }),
}
