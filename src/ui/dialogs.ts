import { alertController, type AlertOptions } from '@ionic/vue'
import { t } from '@/i18n/displayLanguage'
import { goBeneath, pageShown } from './coverPage'

export interface Question {
  title: string
  message?: string
  confirm: string
  cancel?: string
  /** The answer destroys something. */
  danger?: boolean
}

/** Shows a dialog and waits until it is closed. While the page is locked it waits too. */
async function present(options: AlertOptions) {
  await pageShown()
  const dialog = await alertController.create(options)
  goBeneath(dialog)
  await dialog.present()
  return dialog.onDidDismiss()
}

/**
 * Asks and waits; true only when the officer confirmed. Every text is shown as text, never as markup.
 */
export async function confirmDialog({ title, message, confirm, cancel = t('Cancel'), danger }: Question) {
  const { role } = await present({
    header: title,
    message,
    buttons: [
      { text: cancel, role: 'cancel' },
      { text: confirm, role: danger ? 'destructive' : 'confirm' },
    ],
  })
  return role === 'destructive' || role === 'confirm'
}

/** Tells something that must be read; done when the officer closed it. */
export async function noticeDialog(title: string, message?: string, button = t('OK')): Promise<void> {
  await present({ header: title, message, buttons: [button] })
}
