import { alertController } from '@ionic/vue'
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import { t, tWith } from '@/i18n/displayLanguage'
import { useWhileShown } from '@/ui/useWhileShown'
import type { CellularAnswer } from './cellularConsent'

/** Puts the question of a large download to the officer, as long as an answer counts. */
export function useCellularQuestion(): void {
  const questions = new Map<string, HTMLIonAlertElement>()

  async function ask(id: string, sizeMb: number): Promise<void> {
    const answer = (text: string, response: CellularAnswer) => ({
      text: t(text),
      handler: () => emitPageEvent('tavrin-model-confirm-response', { id, response }),
    })
    const question = await alertController.create({
      header: t('Download over cellular?'),
      message: tWith('This model is {size} MB. Downloading now will use cellular data.', {
        size: sizeMb || '—',
      }),
      buttons: [answer('Wait for Wi-Fi', 'wifi-only'), answer('Download now', 'cellular-ok')],
    })
    questions.set(id, question)
    await question.present()
    await question.onDidDismiss()
    if (questions.get(id) === question) questions.delete(id)
  }

  const close = (id: string) => void questions.get(id)?.dismiss()

  useWhileShown(() => {
    const stops = [
      onPageEvent('tavrin-model-confirm-needed', ({ id, sizeMb }) => void ask(id, sizeMb)),
      onPageEvent('tavrin-model-state', ({ id }) => close(id)),
    ]
    return () => {
      stops.forEach((stop) => stop())
      for (const id of questions.keys()) close(id)
    }
  })
}
