// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { CAPABILITY_KEYS, setEnabled } from '@/plugins/capabilities'
import type { DeviceServices } from '@/plugins/deviceServices'
import { replacePlatform, replaceService } from '@/plugins/platform'
import { _enhanceVariant } from './photoCopies'
import { hintFor } from './failureHints'
import { scanPassport } from './scanPassport'

vi.mock('./photoCopies', () => ({ _enhanceVariant: vi.fn() }))

/**
 * The two lines of a passport zone, 44 characters each. The 6 after L898902C3 is a check digit and
 * no part of the number, which is why the test below expects nine characters.
 */
const ZONE = ['P<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<', 'L898902C36UTO7408122F1204159ZE184226B<<<<<10']
const recognised = (lines: string[]) => ({ ok: true, lines, text: lines.join('\n'), blocks: 1 })

/**
 * These objects are created once and handed to the services by reference, so a test changes the
 * device's behaviour just by giving one of the mocks another answer.
 */
const camera = {
  checkPermissions: vi.fn(),
  requestPermissions: vi.fn(),
  getPhoto: vi.fn(),
}
const recogniser = { isAvailable: vi.fn(), recognizeImage: vi.fn(), recognizeBytes: vi.fn() }

replacePlatform(() => 'android')
replaceService(
  'camera',
  async () =>
    ({
      Camera: camera,
      CameraResultType: { DataUrl: 'dataUrl' },
      CameraSource: { Camera: 'CAMERA', Photos: 'PHOTOS' },
    }) as unknown as DeviceServices['camera'],
)
replaceService('textRecognition', async () => ({ TextRecognition: recogniser }))

// Sets up a device on which everything works but no photo shows a zone: permission is granted, the
// recogniser is available and each pass reads UTOPIA. A test overrides only what it is about.
beforeEach(() => {
  localStorage.clear()
  // Drops the query that the sample test puts in the address; with it left there, later scans
  // would answer without a camera.
  window.history.replaceState(null, '', '?')
  // This also removes the answers given to the mocks, so it has to run before the defaults below
  // are set.
  vi.resetAllMocks()
  camera.checkPermissions.mockResolvedValue({ camera: 'granted' })
  camera.getPhoto.mockResolvedValue({ dataUrl: 'data:image/jpeg;base64,AAAA' })
  recogniser.isAvailable.mockResolvedValue({ available: true })
  recogniser.recognizeImage.mockResolvedValue(recognised(['UTOPIA']))
  recogniser.recognizeBytes.mockResolvedValue(recognised(['UTOPIA']))
  // Each copy is represented by its own variant name, so the recogniser mock receives that name as
  // its bytes and can tell which copy it is reading.
  vi.mocked(_enhanceVariant).mockImplementation(async (_, variant) => variant)
})

it('reads a clear photo in the first pass', async () => {
  recogniser.recognizeImage.mockResolvedValue(recognised(ZONE))
  const events: string[] = []
  expect(await scanPassport({ onProgress: (event) => events.push(event) })).toMatchObject({
    ok: true,
    doc: { name: 'Anna Maria Eriksson', passport_no: 'L898902C3' },
    mrz: ZONE.join('\n'),
    attempts: [{ attempt: 1, passes: 1 }],
    variant: 'native',
    rotation: 0,
  })
  // The permission check is reported twice, once before the camera is loaded and once more when
  // access is requested.
  expect(events.join()).toBe(
    'permission-check,permission-check,photo-start,photo-done,ocr-start,ocr-pass,ocr-done',
  )
})

// Passes are counted across the photo and its copies. With crop-bottom unavailable, the zone in
// the contrast copy is found at pass 14 instead of 8.
it.each([
  { copy: 'crop-bottom', failing: 'none', passes: 8 },
  { copy: 'contrast', failing: 'crop-bottom', passes: 14 },
])('goes on to the $copy copy, turned, when $failing fails to be made', async ({ copy, failing, passes }) => {
  // Null is the answer for a copy that could not be made.
  vi.mocked(_enhanceVariant).mockImplementation(async (_, variant) => (variant === failing ? null : variant))
  // Only one copy at one rotation yields the zone. The photo itself goes through recognizeImage,
  // which still reads UTOPIA, so the sweep has to move on to the copies.
  recogniser.recognizeBytes.mockImplementation(async ({ bytes, rotation }) =>
    bytes === copy && rotation === 90 ? recognised(ZONE) : { ok: false, reason: 'unreadable' },
  )
  expect(await scanPassport({ source: 'gallery' })).toMatchObject({
    ok: true,
    attempts: [{ attempt: 1, passes }],
    variant: copy,
    rotation: 90,
  })
})

it('goes on to the copies when the photo itself is too much for the recogniser', async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  // A rejection costs only the reading of the photo itself, unlike the answer 'unbundled' further
  // down, which ends the whole scan.
  recogniser.recognizeImage.mockRejectedValue(new Error('out of memory'))
  recogniser.recognizeBytes.mockResolvedValue(recognised(ZONE))
  expect(await scanPassport()).toMatchObject({ ok: true, variant: 'crop-bottom' })
})

// No zone is ever found, so each of the four photos uses up its 30 passes, 120 in all, before the
// scan gives up.
it('asks for four photos, each with advice on what was wrong with the last', async () => {
  expect(await scanPassport()).toMatchObject({
    reason: 'all-attempts-failed',
    hint: hintFor('all-attempts-failed'),
    attempts: [1, 2, 3, 4].map((attempt) => ({ attempt, passes: 30 })),
    raw_text: 'UTOPIA',
  })
  expect(camera.getPhoto).toHaveBeenCalledTimes(4)
  // The reason for the third failure reaches the fourth photo's prompt, which is how the advice
  // gets onto the camera screen.
  expect(camera.getPhoto).toHaveBeenLastCalledWith(
    expect.objectContaining({
      promptLabelHeader: 'Enable flash, then photograph the data page — last photo was too dark',
      promptLabelPicture: 'Take photo (enable flash first)',
    }),
  )
})

it.each([
  [
    'the officer cancels',
    () => camera.getPhoto.mockRejectedValue(new Error('User cancelled photos app')),
    { reason: 'photo-cancelled', hint: null },
  ],
  ['the storage is full', () => camera.getPhoto.mockRejectedValue('ENOSPC'), { reason: 'photo-failed' }],
  ['the photo has no file', () => camera.getPhoto.mockResolvedValue({}), { reason: 'no-photo-path' }],
  [
    'the camera is refused for good',
    () => {
      // The check already says denied before anything is requested, and this makes the refusal
      // permanent. In the next case it says prompt, so the same denied request counts for this
      // time only.
      camera.checkPermissions.mockResolvedValue({ camera: 'denied' })
      camera.requestPermissions.mockResolvedValue({ camera: 'denied' })
    },
    { reason: 'permission-permanent', settingsUrl: 'app-settings:' },
  ],
  [
    'the camera is refused now',
    () => {
      camera.checkPermissions.mockResolvedValue({ camera: 'prompt' })
      camera.requestPermissions.mockResolvedValue({ camera: 'denied' })
    },
    { reason: 'permission-denied' },
  ],
  [
    'the recogniser is unavailable',
    () => recogniser.isAvailable.mockResolvedValue({ available: false }),
    { reason: 'ocr-not-available' },
  ],
  [
    'the build lacks the recogniser',
    () => recogniser.recognizeImage.mockResolvedValue({ ok: false, reason: 'unbundled' }),
    { reason: 'unbundled' },
  ],
  [
    'scanning is switched off',
    () => setEnabled(CAPABILITY_KEYS.TAVRIN_MASTER, false),
    { reason: 'disabled' },
  ],
])('ends at once when %s', async (_, arrange, expected) => {
  arrange()
  // The expected values are spread last, so the null hint of a cancelled photo replaces the one
  // looked up by reason.
  expect(await scanPassport()).toMatchObject({ ok: false, hint: hintFor(expected.reason), ...expected })
  // Some of these cases end before the camera opens and others after the first photo, but none may
  // ask for a second.
  expect(camera.getPhoto.mock.calls.length).toBeLessThanOrEqual(1)
})

it('refuses a second scan while one runs, and takes the next one after it', async () => {
  recogniser.recognizeImage.mockResolvedValue(recognised(ZONE))
  // Not awaited on purpose: the call runs up to its first await and has taken the lock by then, so
  // the next call meets it. The third call shows that the lock is released again.
  const first = scanPassport()
  expect(await scanPassport()).toMatchObject({ reason: 'scan-in-progress' })
  expect(await first).toMatchObject({ ok: true })
  expect(await scanPassport()).toMatchObject({ ok: true })
})

it('answers with a sample passport when the page address asks for it', async () => {
  window.history.replaceState(null, '', '?tavrin-mock=1')
  expect(await scanPassport()).toMatchObject({ ok: true, doc: { format: 'TD3' } })
  expect(camera.getPhoto).not.toHaveBeenCalled()
})

// A reason may carry a detail after a colon, as the orchestrator's own does with the error
// message. The detail must not change the hint, and an unknown or absent reason falls back to the
// general one.
it.each([
  ['parser-throw:x', 'parse-failed'],
  ['ocr-throw:x', 'ocr-failed'],
  ['orchestrator-error:x', 'orchestrator-error'],
  ['something else', 'orchestrator-error'],
  [undefined, 'orchestrator-error'],
])('explains %s as %s', (reason, known) => {
  expect(hintFor(reason)).toBe(hintFor(known))
})
