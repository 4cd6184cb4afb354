/*
 * Decides whether a model download needs consent on a mobile connection, and asks for it through
 * page events. The question goes out as one event and the answer comes back as another, with a
 * timer standing in for a missing answer.
 */
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import { tWith } from '@/i18n/displayLanguage'
import { tavrinInfo } from '@/ui/toast'
import type { Model } from './modelCatalogue'

export type CellularAnswer = 'cellular-ok' | 'wifi-only'

const ANSWER_MS = 30_000
const SMALL_MB = 5
const CELLULAR: readonly unknown[] = ['cellular', '2g', '3g', '4g', '5g']

interface Connection {
  type?: string
  effectiveType?: string
}

/** Where the platform tells nothing of the connection, it does not count as cellular. */
function isCellularConnection(): boolean {
  const { connection } = navigator as { connection?: Connection }
  return CELLULAR.includes(connection?.type || connection?.effectiveType)
}

/**
 * On a cellular connection, a cellularSafe model of 5 MB starts unasked and one of 6 MB asks; a
 * model without that mark asks at any size.
 */
export const needsConsent = ({ cellularSafe, sizeMb }: Model): boolean =>
  isCellularConnection() && (!cellularSafe || sizeMb > SMALL_MB)

const isAnswer = (value: unknown): value is CellularAnswer => value === 'cellular-ok' || value === 'wifi-only'

/** Asks whoever looks at the page; without an answer in time the model waits for Wi-Fi. */
export function confirmCellularDownload({ id, label, sizeMb }: Model): Promise<CellularAnswer> {
  return new Promise((resolve) => {
    const settle = (answer: CellularAnswer) => {
      clearTimeout(timer)
      stopListening()
      resolve(answer)
    }
    const stopListening = onPageEvent('tavrin-model-confirm-response', (detail) => {
      // A bare string names no model, so it answers every question open at that moment.
      const { id: answered, response } = typeof detail === 'string' ? { response: detail } : (detail ?? {})
      if ((answered === undefined || answered === id) && isAnswer(response)) settle(response)
    })
    const timer = setTimeout(() => {
      void tavrinInfo(tWith('{label} queued — waiting for Wi-Fi', { label }))
      settle('wifi-only')
    }, ANSWER_MS)
    // Emitted last, so that a listener answering at once finds the subscription and the timer in
    // place.
    emitPageEvent('tavrin-model-confirm-needed', { id, sizeMb })
  })
}
