import { isNative, loadService } from './platform'

export interface KeyboardWatcher {
  /** About to show, or shown, with its height in pixels (0 when the device names none). */
  onShow: (height: number) => void
  /** About to hide, or hidden. */
  onHide: () => void
}

/** Follows the phone's soft keyboard until the returned function is called; in a browser there is none. */
export function watchSoftKeyboard({ onShow, onHide }: KeyboardWatcher): () => void {
  const stopped = new AbortController()
  const { signal } = stopped

  async function follow(): Promise<void> {
    const service = isNative() && (await loadService('keyboard'))
    if (!service || signal.aborted) return
    const { Keyboard } = service
    const show = (info?: { keyboardHeight?: number }) => {
      if (!signal.aborted) onShow(info?.keyboardHeight ?? 0)
    }
    const hide = () => {
      if (!signal.aborted) onHide()
    }
    const registrations = [
      Keyboard.addListener('keyboardWillShow', show),
      Keyboard.addListener('keyboardDidShow', show),
      Keyboard.addListener('keyboardWillHide', hide),
      Keyboard.addListener('keyboardDidHide', hide),
    ]
    signal.addEventListener('abort', () => {
      for (const registration of registrations) registration.then((watch) => watch.remove()).catch(() => {})
    })
    await Promise.all(registrations)
  }

  follow().catch(() => {})
  return () => stopped.abort()
}
