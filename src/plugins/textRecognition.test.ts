// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'

const detectText = vi.hoisted(() => vi.fn())
vi.mock('@pantrist/capacitor-plugin-ml-kit-text-recognition', () => ({
  CapacitorPluginMlKitTextRecognition: { detectText },
}))
const { TextRecognition } = await import('./textRecognition')

const lines = (...texts: string[]) => ({ lines: texts.map((text) => ({ text })) })

beforeEach(() => {
  detectText.mockReset().mockResolvedValue({ text: 'A\nB\nC', blocks: [lines('A', 'B'), lines('C')] })
})

it.each([
  ['a data URL', 'data:image/jpeg;base64,aGk='],
  ['a file', 'file:///cache/photo.jpg'],
])('reads a photo that comes as %s', async (_, path) => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('hi'))
  expect(await TextRecognition.recognizeImage({ path, rotation: 90 })).toEqual({
    ok: true,
    text: 'A\nB\nC',
    lines: ['A', 'B', 'C'],
    blocks: 2,
  })
  expect(detectText).toHaveBeenCalledWith({ base64Image: 'aGk=', rotation: 90 })
})

it('leaves a slanting turn to the next pass', async () => {
  const answer = await TextRecognition.recognizeBytes({ bytes: 'aGk=', rotation: 45 })
  expect(answer).toEqual({ ok: false, reason: 'rotation-unsupported' })
  expect(detectText).not.toHaveBeenCalled()
})
