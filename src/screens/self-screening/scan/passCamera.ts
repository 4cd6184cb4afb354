import { reactive, shallowRef } from 'vue'
import { t } from '@/i18n/displayLanguage'
import { loadQrDecoder, newSurface, type QrDecoder } from './qrDecoder'

type CameraState = 'init' | 'scanning' | 'denied' | 'nocam' | 'insecure' | 'error'

/** What the officer sees is a square of the picture, and only that is read, at a size that old phones manage. */
const READ_SIDE = 640

const FAILURES: Readonly<Record<string, { state: CameraState; error?: string }>> = {
  NotAllowedError: { state: 'denied' },
  SecurityError: { state: 'denied' },
  NotFoundError: { state: 'nocam' },
  OverconstrainedError: { state: 'nocam' },
  DevicesNotFoundError: { state: 'nocam' },
  NotReadableError: { state: 'error', error: 'The camera is in use by another app.' },
  TrackStartError: { state: 'error', error: 'The camera is in use by another app.' },
}

const isInsecure = () =>
  !window.isSecureContext && location.protocol === 'http:' && location.hostname !== 'localhost'

/** Looks for QR codes through the camera and hands on each text that it reads. */
export function createPassCamera(
  video: () => HTMLVideoElement | null | undefined,
  onText: (text: string) => void,
) {
  const camera = reactive({
    state: 'init' as CameraState,
    error: '',
    /** Off once the phone was locked or the page hidden. */
    isLive: false,
    hasTorch: false,
    isTorchOn: false,
    inputs: [] as { deviceId: string }[],
    canDecode: true,
  })
  const stream = shallowRef<MediaStream | null>(null)
  let decode: QrDecoder | null = null
  let surface: ReturnType<typeof newSurface> | undefined
  let chosen: string | null = null
  let isReading = false
  let frame = 0
  let latest = 0

  function readFrame(): string | null {
    const source = video()
    if (!source || source.readyState < source.HAVE_ENOUGH_DATA || !source.videoWidth || !decode) return null
    const side = Math.min(source.videoWidth, source.videoHeight)
    const size = Math.min(side, READ_SIDE)
    surface ??= newSurface()
    const { canvas, context } = surface
    if (!context) return null
    if (canvas.width !== size) canvas.width = canvas.height = size
    const [left, top] = [(source.videoWidth - side) / 2, (source.videoHeight - side) / 2]
    context.drawImage(source, left, top, side, side, 0, 0, size, size)
    return decode(context.getImageData(0, 0, size, size))
  }

  function scanFrame(): void {
    if (!isReading) return
    const startedAt = performance.now()
    let text: string | null = null
    try {
      text = readFrame()
    } catch {
      // One frame that cannot be read; the next one follows.
    }
    if (text) onText(text)
    // As long a rest as the work took, so that buttons answer on a slow phone.
    const rest = performance.now() - startedAt
    if (isReading) timer = setTimeout(() => (frame = requestAnimationFrame(scanFrame)), rest)
  }
  let timer: ReturnType<typeof setTimeout> | undefined

  function pause(): void {
    isReading = false
    clearTimeout(timer)
    cancelAnimationFrame(frame)
  }

  function read(): void {
    pause()
    isReading = true
    frame = requestAnimationFrame(scanFrame)
  }

  const end = (tracks: MediaStream | null) => tracks?.getTracks().forEach((track) => track.stop())

  function stop(): void {
    latest += 1
    pause()
    end(stream.value)
    stream.value = null
    Object.assign(camera, { isLive: false, isTorchOn: false, hasTorch: false })
  }

  function fail(error: unknown): void {
    stop()
    const failure = FAILURES[(error as DOMException | null)?.name ?? '']
    camera.state = failure?.state ?? 'error'
    camera.error = failure ? t(failure.error) : t('Could not start the camera.')
  }

  async function listInputs(track: MediaStreamTrack | undefined): Promise<void> {
    const devices = await navigator.mediaDevices.enumerateDevices().catch(() => null)
    if (!devices) return
    camera.inputs = devices.filter(({ kind }) => kind === 'videoinput').map(({ deviceId }) => ({ deviceId }))
    // The next start takes the camera that this one found, not the first of the list.
    chosen = track?.getSettings().deviceId ?? chosen
  }

  async function start(): Promise<void> {
    stop()
    const number = latest
    camera.error = ''
    if (isInsecure()) return void (camera.state = 'insecure')
    if (!navigator.mediaDevices?.getUserMedia) return void (camera.state = 'nocam')
    const loading = loadQrDecoder().then((loaded) => {
      decode = loaded
      camera.canDecode = loaded !== null
    })
    try {
      const opened = await navigator.mediaDevices.getUserMedia({
        audio: false,
        video: {
          ...(chosen ? { deviceId: { exact: chosen } } : { facingMode: { ideal: 'environment' } }),
          width: { ideal: 1280 },
          height: { ideal: 720 },
        },
      })
      // Left, hidden or started anew while the browser asked for permission.
      if (number !== latest) return end(opened)
      stream.value = opened
      Object.assign(camera, { state: 'scanning', isLive: true })
      const [track] = opened.getVideoTracks()
      camera.hasTorch = Boolean((track?.getCapabilities?.() as { torch?: boolean } | undefined)?.torch)
      await Promise.all([listInputs(track), loading])
      if (number === latest) read()
    } catch (error) {
      if (number === latest) fail(error)
    }
  }

  async function switchCamera(): Promise<void> {
    const { inputs } = camera
    if (inputs.length < 2) return
    const at = inputs.findIndex(({ deviceId }) => deviceId === chosen)
    chosen = inputs[(at + 1) % inputs.length]!.deviceId
    await start()
  }

  async function toggleTorch(): Promise<void> {
    const track = stream.value?.getVideoTracks()[0]
    if (!track || !camera.hasTorch) return
    camera.isTorchOn = !camera.isTorchOn
    const torch = camera.isTorchOn
    await track
      .applyConstraints({ advanced: [{ torch } as MediaTrackConstraintSet] })
      .catch(() => (camera.isTorchOn = false))
  }

  return { camera, stream, start, stop, pause, read, switchCamera, toggleTorch }
}
