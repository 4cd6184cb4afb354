import { nextTick, ref, shallowRef, type Ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { newUuid } from '@/core/ids'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t, tWith } from '@/i18n/displayLanguage'
import { hapticCritical, hapticError, hapticSuccess, hapticWarning } from '@/plugins/haptics'
import { captureScreening as storeCapture, type Capture } from '@/records/primaryScreening'
import { tavrinError } from '@/ui/toast'
import { toCapture, type CaptureForm } from './captureForm'
import { screeningObstacle } from './captureOfficer'

const COOLDOWN_MS = 1500
const RESULT_SHOWN_MS = 5000
const WARM_C = 38

interface CaptureSteps {
  form: CaptureForm
  error: Ref<string>
  /** The checks found something in the name. */
  showName: () => void
  /** A traveller is stored, and the form is free for the next. */
  afterSave: (capture: Capture) => void
}

/** Saves one traveller after another, each of them once. */
export function useCapture({ form, error, showName, afterSave }: CaptureSteps) {
  const isSaving = ref(false)
  const isCoolingDown = ref(false)
  /** The traveller on the result card. */
  const saved = shallowRef<Capture | null>(null)
  let cooldownTimer: ReturnType<typeof setTimeout> | undefined
  let resultTimer: ReturnType<typeof setTimeout> | undefined
  let reported = ''

  function hideResult(): void {
    clearTimeout(resultTimer)
    saved.value = null
  }

  function showResult(capture: Capture): void {
    clearTimeout(resultTimer)
    saved.value = capture
    resultTimer = setTimeout(hideResult, RESULT_SHOWN_MS)
  }

  /** What this save reports is settled by the next one that succeeds. */
  function report(message: string): void {
    reported = message
    error.value = message
  }

  function coolDown(): void {
    isCoolingDown.value = true
    clearTimeout(cooldownTimer)
    cooldownTimer = setTimeout(() => (isCoolingDown.value = false), COOLDOWN_MS)
  }

  function announce({ referral }: Capture): void {
    if (!referral) return hapticSuccess()
    hapticCritical()
    void tavrinError(tWith('Referral filed ({level}) — open the queue.', { level: t(referral.priority) }))
  }

  async function captureScreening(): Promise<void> {
    if (isSaving.value || isCoolingDown.value) return
    if (!form.validateCapture()) {
      hapticError()
      if (form.messages.name) showName()
      return
    }
    if ((form.degrees() ?? 0) >= WARM_C) hapticWarning()

    const officer = readSignedInUser()
    if (!officer.id || officer.is_active !== true) return report(t('Session expired — log in again'))
    if (screeningObstacle(officer)) return report(t('No permission to screen at this POE'))

    isSaving.value = true
    form.values.uuid = newUuid()
    let capture: Capture
    try {
      capture = await storeCapture(officer, toCapture(form))
    } catch (failure) {
      console.error('[PS] captureScreening', failure)
      return report(
        tWith('Save failed: {reason}. NOT saved — retry.', { reason: messageOf(failure) || t('Unknown') }),
      )
    } finally {
      form.values.uuid = null
      isSaving.value = false
      coolDown()
    }

    showResult(capture)
    form.empty()
    if (error.value === reported) error.value = ''
    await nextTick()
    announce(capture)
    afterSave(capture)
  }

  /** Whether the traveller in the form was stored just when the page before this one ended. */
  async function isStoredAlready(): Promise<boolean> {
    const { uuid } = form.values
    return uuid !== null && Boolean(await dbGet(STORES.PRIMARY_SCREENINGS, uuid)) && form.values.uuid === uuid
  }

  function stop(): void {
    clearTimeout(cooldownTimer)
    clearTimeout(resultTimer)
  }

  return { isSaving, isCoolingDown, saved, captureScreening, isStoredAlready, hideResult, stop }
}
