import { onPageEvent } from '@/core/pageEvents'
import { t } from '@/i18n/displayLanguage'
import { presentToast } from '@/ui/toast'

const TEXTS = {
  blocked: 'Close all other tabs of this application. This one goes on by itself then.',
  silent: 'The storage of this device does not answer. Close the application and open it again.',
} as const

/** Says why nothing can be stored, for as long as that is so. */
export function followDatabase(): void {
  let shown = Promise.resolve(() => {})
  onPageEvent('database-trouble', (trouble) => {
    void shown.then((takeAway) => takeAway())
    shown = trouble
      ? presentToast(t(TEXTS[trouble]), { color: 'warning', duration: 0 })
      : Promise.resolve(() => {})
  })
}
