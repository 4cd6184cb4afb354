import { onPageEvent } from '@/core/pageEvents'
import { readText, removeKey, writeText } from '@/core/storage'
import { t, tWith } from '@/i18n/displayLanguage'
import { presentToast } from '@/ui/toast'

const TROUBLES = {
  blocked:
    'Nothing can be saved yet: close the other tabs of this application. This one goes on by itself then.',
  silent: 'The storage of this device does not answer. Close the application and open it again.',
} as const

/* A browser short of space may delete the database, but it leaves these two. */
const WAITING_KEY = 'poe.records_waiting'
const LOST_KEY = 'poe.records_lost'

/** Notes how many records are on this device alone. */
export function noteWaiting(count: number): void {
  if (readText(WAITING_KEY) !== String(count)) writeText(WAITING_KEY, String(count))
}

/** Asks the browser to spare the records when it needs space. */
export async function askToKeepRecords(): Promise<void> {
  await navigator.storage?.persist?.().catch(() => false)
}

function tellOfLoss(): void {
  const count = Number(readText(LOST_KEY))
  if (!count) return
  const message = tWith(
    'The browser has deleted the records on this device. {count} had not been uploaded and are lost. ' +
      'Add the application to the home screen, so that the browser keeps them.',
    { count },
  )
  const seen = { text: t('OK'), handler: () => void removeKey(LOST_KEY) }
  void presentToast(message, { color: 'danger', duration: 0, buttons: [seen] })
}

/** Says why nothing can be stored, for as long as that is so, and what a browser has deleted. */
export function followDatabase(): void {
  let shown = Promise.resolve(() => {})
  onPageEvent('database-trouble', (trouble) => {
    void shown.then((takeAway) => takeAway())
    shown = trouble
      ? presentToast(t(TROUBLES[trouble]), { color: 'warning', duration: 0 })
      : Promise.resolve(() => {})
  })
  onPageEvent('database-created', () => {
    const waiting = Number(readText(WAITING_KEY))
    if (!waiting) return
    writeText(LOST_KEY, String(waiting))
    removeKey(WAITING_KEY)
    tellOfLoss()
  })
  tellOfLoss()
}
