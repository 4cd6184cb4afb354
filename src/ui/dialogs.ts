import { alertController } from '@ionic/vue'
import { t } from '@/i18n/displayLanguage'
import { pageShown } from './coverPage'

export interface Question {
  title: string
  message?: string
  confirm: string
  cancel?: string
  /** The answer destroys something. */
  danger?: boolean
}

/**
 * Asks and waits; true only when the officer confirmed. Every text is shown as text, never as markup.
 * While the page is locked the question waits too.
 */
export async function confirmDialog({ title, message, confirm, cancel = t('Cancel'), danger }: Question) {
  await pageShown()
  const dialog = await alertController.create({
    header: title,
    message,
    buttons: [
      { text: cancel, role: 'cancel' },
      { text: confirm, role: danger ? 'destructive' : 'confirm' },
    ],
  })
  await dialog.present()
  const { role } = await dialog.onDidDismiss()
  return role === 'destructive' || role === 'confirm'
}

/** Tells something that must be read; done when the officer closed it. */
export async function noticeDialog(title: string, message?: string, button = t('OK')): Promise<void> {
  await pageShown()
  const dialog = await alertController.create({ header: title, message, buttons: [button] })
  await dialog.present()
  await dialog.onDidDismiss()
}
