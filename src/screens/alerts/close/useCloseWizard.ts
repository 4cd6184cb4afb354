import { computed, reactive, ref, watch } from 'vue'
import type { BlockerResolution } from '@/frames/alerts/alertActions'
import type { AlertLifecycle } from '@/frames/alerts/alertLifecycle'
import { merge } from '@/db/merge'
import { t } from '@/i18n/displayLanguage'
import { outcomeChanges, recordedFields } from '@/records/alertOutcome'
import type { CaseFile } from '@/records/caseFile'
import { isOwed } from '@/records/followupState'
import { tavrinError, tavrinInfo } from '@/ui/toast'
import { CLOSED_ALREADY } from '../alertWords'
import { keepTypedAbout } from '../keepTypedAbout'
import { proposeClose, proposeOutcome, type CloseIntent } from './inference'

const SHORTEST_BULK_REASON = 10
const SHORTEST_OVERRIDE_REASON = 30

export type WizardStep = 'intent' | 'blockers' | 'confirm'

interface Host {
  isOpen: () => boolean
  caseFile: () => CaseFile | null | undefined
  lifecycle: () => AlertLifecycle
  /** Takes the wizard away: done, or given up. */
  leave: (isConfirmed: boolean) => void
}

async function closeAlert(alert: AlertLifecycle, ...closing: Parameters<AlertLifecycle['close']>) {
  const { blocked } = await alert.close(...closing)
  // The wizard is gone by now, and its officer believes that the alert is closed.
  if (blocked) void tavrinError(alert.lastError?.message ?? t('Cannot close — blockers open.'))
}

/** The three steps in which an alert is closed. Every opening starts them afresh. */
export function useCloseWizard({ isOpen, caseFile, lifecycle, leave }: Host) {
  const step = ref<WizardStep>('intent')
  const intent = ref<CloseIntent | null>(null)
  const outcome = ref(proposeOutcome(null, caseFile()))
  /** As it was proposed, to tell what the officer has filled in himself. */
  const proposed = ref({ ...outcome.value })
  /** What confirming would change of the recorded outcome. A custom closing records only what was filled in. */
  const changes = computed(() => {
    const isFilledIn = outcomeChanges(proposed.value, outcome.value).length > 0
    return intent.value === 'CUSTOM' && !isFilledIn
      ? []
      : outcomeChanges(caseFile()?.case_outcome, outcome.value)
  })
  const request = ref(proposeClose(null))
  const isOverridden = ref(false)
  const overrideReason = ref('')
  const bulkReason = ref('')
  const isResolvingAll = ref(false)
  let isConfirmed = false

  const listedBlockers = computed(() => caseFile()?.blockers ?? [])

  function goTo(next: WizardStep): void {
    step.value = next
  }

  function propose(picked: CloseIntent | null): void {
    intent.value = picked
    outcome.value = proposeOutcome(picked, caseFile())
    proposed.value = { ...outcome.value }
    request.value = proposeClose(picked)
  }

  /** A colleague's result takes the place of what was proposed without it. What was typed here stays. */
  function follow(): void {
    const next = proposeOutcome(intent.value, caseFile())
    outcome.value = merge(proposed.value, outcome.value, next)
    proposed.value = next
  }
  watch([caseFile, intent], follow)

  function reset(): void {
    isConfirmed = false
    propose(null)
    isOverridden.value = false
    overrideReason.value = bulkReason.value = ''
    goTo('intent')
  }
  watch(isOpen, (open) => open && reset(), { immediate: true })
  const entries = { step, intent, outcome, proposed, request, isOverridden, overrideReason, bulkReason }
  keepTypedAbout(lifecycle, () => (isOpen() ? 'closing' : null), reactive(entries))
  watch(
    () => isOpen() && caseFile()?.alert?.status === 'CLOSED',
    (isClosed) => {
      if (!isClosed || isConfirmed) return
      leave(false)
      void tavrinInfo(t(CLOSED_ALREADY))
    },
    { immediate: true },
  )

  function pickIntent(picked: CloseIntent): void {
    propose(picked)
    goTo(listedBlockers.value.length && picked !== 'FALSE_POSITIVE' ? 'blockers' : 'confirm')
  }

  const back = () => goTo(step.value === 'confirm' && listedBlockers.value.length ? 'blockers' : 'intent')

  /** Until the server has heard of it, the blocker stays listed, as resolved. */
  function resolveBlocker(id: number | string, resolution: BlockerResolution['resolution']): void {
    const blocker = listedBlockers.value.find((each) => each.id === id)
    if (!blocker || !isOwed(blocker)) return
    void lifecycle().resolveBlocker(id, { resolution, reason: 'Resolved via SmartCloseWizard quick action.' })
  }

  const mayResolveAll = computed(() => bulkReason.value.trim().length >= SHORTEST_BULK_REASON)

  async function resolveAll(): Promise<void> {
    isResolvingAll.value = true
    await lifecycle().resolveAllBlockers({ resolution: 'NOT_APPLICABLE', reason: bulkReason.value })
    isResolvingAll.value = false
    if (isOpen() && step.value === 'blockers') goTo('confirm')
  }

  const hasOverrideReason = computed(() => overrideReason.value.trim().length >= SHORTEST_OVERRIDE_REASON)
  const isDuplicate = computed(() => request.value.close_category === 'DUPLICATE')
  const mayConfirm = computed(
    () =>
      (!isDuplicate.value || Number(request.value.merged_into_alert_id) > 0) &&
      (!isOverridden.value || hasOverrideReason.value),
  )

  function confirm(): void {
    if (!isOpen() || step.value !== 'confirm') return
    const alert = lifecycle()
    if (alert.blockers.length && !isOverridden.value) return goTo('blockers')
    const { merged_into_alert_id, ...closing } = request.value
    const recorded = changes.value.length ? { ...outcome.value } : null
    isConfirmed = true
    leave(true)
    void closeAlert(
      alert,
      {
        ...closing,
        ...(merged_into_alert_id && { merged_into_alert_id: Number(merged_into_alert_id) }),
        ...(isOverridden.value && {
          override_blocking_followups: 1,
          override_reason: overrideReason.value,
        }),
      },
      recorded,
    )
  }

  return {
    lifecycle,
    step,
    intent,
    outcome,
    changes,
    recorded: computed(() => recordedFields(caseFile()?.case_outcome)),
    request,
    listedBlockers,
    isResolvingAll,
    bulkReason,
    isOverridden,
    overrideReason,
    hasOverrideReason,
    mayResolveAll,
    isDuplicate,
    mayConfirm,
    goTo,
    back,
    pickIntent,
    resolveBlocker,
    resolveAll,
    confirm,
  }
}

export type CloseWizard = ReturnType<typeof useCloseWizard>
