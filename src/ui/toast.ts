import { toastController, type ToastOptions } from '@ionic/vue'

/** The kit's named colours; other names are passed on. */
export type ToastColour = 'warning' | 'danger' | 'primary' | 'success' | (string & {})

export interface ToastSettings extends Pick<ToastOptions, 'position' | 'duration' | 'buttons' | 'cssClass'> {
  color?: ToastColour
}

const LONGEST_MESSAGE = 240

/** Shows a brief notice and gives the way to take it away; never fails towards its caller. */
export async function presentToast(message: string, settings: ToastSettings = {}): Promise<() => void> {
  try {
    const toast = await toastController.create({ position: 'top', duration: 2500, ...settings, message })
    await toast.present()
    return () => void toast.dismiss().catch(() => false)
  } catch (error) {
    console.debug('[tavrin] toast failed:', error instanceof Error ? error.message : error)
    return () => {}
  }
}

export async function tavrinToast(
  message: unknown,
  color: ToastColour = 'warning',
  options: { duration?: unknown; buttons?: ToastOptions['buttons'] } = {},
): Promise<void> {
  if (!message) return
  const { duration, buttons } = options
  await presentToast(String(message).slice(0, LONGEST_MESSAGE), {
    color,
    cssClass: 'tavrin-toast',
    ...(Number.isFinite(duration) && { duration: duration as number }),
    ...(buttons && { buttons }),
  })
}

export const tavrinError = (message: unknown): Promise<void> => tavrinToast(message, 'danger')
export const tavrinInfo = (message: unknown): Promise<void> => tavrinToast(message, 'primary')

/** A screen's own notice: the next one replaces the one that shows. */
export function useScreenToast(settings: ToastSettings = {}) {
  let latest = 0
  let takeAway = () => {}

  async function show(message: string, color: ToastColour = settings.color ?? 'primary'): Promise<void> {
    const mine = ++latest
    takeAway()
    takeAway = () => {}
    const remove = await presentToast(message, { ...settings, color })
    if (mine === latest) takeAway = remove
    else remove()
  }

  return show
}
