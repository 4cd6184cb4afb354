import { computed, reactive, ref, shallowRef } from 'vue'
import { isNationalAdmin } from '@/access/roles'
import { readSignedInUser } from '@/access/session'
import { listedIn } from '@/core/http'
import { getDeviceId } from '@/db/device'
import { t } from '@/i18n/displayLanguage'
import type { Advisor, CaseFile, CommsNotice } from '@/records/caseFile'
import { momentNow, toldUpToNow, withUnsent } from '@/sync/alerts/alertChanges'
import { useAlertOutbox } from '@/sync/alerts/alertOutbox'
import type { AlertWrite } from '@/sync/alerts/alertQueue'
import { alertApiRequest, type AlertAnswer } from '@/sync/alerts/alertRequest'
import { noteNumbersOf } from '@/sync/alerts/beforeSending'
import { cacheCaseFile, readCachedCaseFile } from '@/sync/alerts/caseFileCache'
import { tavrinToast } from '@/ui/toast'
import { useOnline } from '../useOnline'
import { actingUser, alertActions } from './alertActions'
import type { AlertLifecycle, LoadFailure } from './alertLifecycle'
import { performAlertWrite, type AlertWriteResult, type WriteTexts } from './alertWrite'

const unavailableAdvisor = (status: number): Advisor => ({
  insufficient: true,
  sufficient: false,
  missing_inputs: [
    {
      field: 'service',
      why: `Advisor unavailable (HTTP ${status}) — clinical algorithm could not run for this alert.`,
    },
  ],
  rules_fired: [],
  recommendation: null,
})

/**
 * Opens the alert with this id. Nothing is loaded until somebody asks for it. A restored server gives its numbers out
 * anew: `uuid`, the alert's `client_uuid`, says which one is meant; without it, it is the first that is shown.
 */
export function openAlert(id: number, uuid?: string): AlertLifecycle {
  const online = useOnline()
  const outbox = useAlertOutbox()
  const loading = ref(false)
  const loadingFresh = ref(false)
  const lastError = shallowRef<LoadFailure | null>(null)
  const isStale = ref(false)
  const cachedAt = ref<string | null>(null)
  const told = shallowRef<{ file: CaseFile; at: number } | null>(null)
  const caseFile = computed(() => told.value && withUnsent(told.value.file, told.value.at))
  const advisor = shallowRef<Advisor | null>(null)
  const commsInbox = shallowRef<CommsNotice[] | null>(null)

  const section = <Name extends keyof CaseFile>(name: Name) =>
    computed(() => (caseFile.value?.[name] ?? []) as NonNullable<CaseFile[Name]>)

  function apply(file: CaseFile, at = momentNow()): void {
    told.value = { file, at }
    advisor.value = file.advisor ?? null
  }

  /** Whether this is the alert that was opened. */
  function isMeant({ alert }: CaseFile): boolean {
    uuid ??= alert?.client_uuid
    return !uuid || !alert?.client_uuid || alert.client_uuid === uuid
  }

  /** Tells how old the device's copy is, if there is one. */
  function showCached(): string | null {
    const cached = readCachedCaseFile(id)
    if (!cached || !isMeant(cached.data)) return null
    apply(cached.data)
    return cached.cached_at
  }

  function noteError({ status, body }: Pick<AlertAnswer, 'status' | 'body'>, fallback: string): string {
    const message = body?.message || fallback
    lastError.value = { message, status, detail: body?.error ?? null }
    return message
  }

  const read = (what: string) => alertApiRequest('GET', `/alerts/${id}/${what}`, { uid: actingUser() })

  let lastAsked = 0
  let lastShown = 0
  async function fetchCaseFile(): Promise<void> {
    const asked = ++lastAsked
    const askedAt = momentNow()
    const reader = actingUser()
    const answer = await read('case-file')
    // An answer to an older question would bring back what has changed since.
    if (asked < lastShown || reader !== actingUser()) return
    const file = answer.body?.data as CaseFile | null | undefined
    const isAnswered = answer.ok && file !== null && typeof file === 'object'
    if (!isAnswered || !isMeant(file)) {
      if (caseFile.value) isStale.value = true
      else if (!isAnswered) noteError(answer, t('Could not load case file.'))
      else {
        const message = t('This address belongs to another alert now. Open yours from the list of alerts.')
        noteError({ ...answer, body: null }, message)
      }
      return
    }
    noteNumbersOf(file)
    lastShown = asked
    apply(file, askedAt)
    cacheCaseFile(id, toldUpToNow(file, askedAt))
    isStale.value = false
    cachedAt.value = new Date().toISOString()
  }

  async function loadCaseFile({ silent = false } = {}): Promise<CaseFile | null> {
    if (!id || !actingUser()) return null
    if (!silent) loading.value = true
    lastError.value = null
    if (!caseFile.value) cachedAt.value = showCached()
    loadingFresh.value = !caseFile.value
    if (online.value) await fetchCaseFile()
    else isStale.value = Boolean(caseFile.value)
    if (!silent) loading.value = false
    loadingFresh.value = false
    return caseFile.value
  }

  async function loadAdvisor(): Promise<Advisor | null> {
    if (!id) return null
    if (!online.value) {
      void tavrinToast(t('Advisor needs network — showing cached recommendation.'), 'warning')
      return advisor.value
    }
    const answer = await read('advisor')
    advisor.value = answer.ok
      ? ((answer.body?.data as Advisor | null | undefined) ?? null)
      : unavailableAdvisor(answer.status)
    return advisor.value
  }

  async function loadCommsInbox(): Promise<boolean> {
    if (!id) return false
    if (!online.value) {
      void tavrinToast(t('Notifications need network.'), 'warning')
      return false
    }
    const listed = listedIn<CommsNotice>(await read('comms-inbox'), 'notifications')
    if (listed) commsInbox.value = listed.items
    return listed !== null
  }

  const reload = () => loadCaseFile({ silent: true })
  const write = (write: AlertWrite, texts: WriteTexts): Promise<AlertWriteResult> =>
    performAlertWrite({ isOnline: () => online.value, reload, noteError }, write, texts)

  const blockers = section('blockers')
  const alertNow = () => caseFile.value?.alert ?? null

  const isWritableHere = computed(() => {
    const alert = alertNow()
    if (!alert || isNationalAdmin(readSignedInUser())) return true
    const origin = String(alert.device_id || alert.origin_device_id || '').trim()
    return !origin || origin === getDeviceId()
  })

  return reactive({
    id,
    loading,
    loadingFresh,
    lastError,
    isStale,
    cachedAt,
    isOnline: online,
    caseFile,
    advisor,
    followups: section('followups'),
    blockers,
    timeline: section('timeline'),
    comments: section('comments'),
    evidence: section('evidence'),
    outcome: computed(() => caseFile.value?.case_outcome ?? null),
    breachReports: section('breach_reports'),
    permissions: computed(() => caseFile.value?.permissions ?? {}),
    commsInbox,
    outboxPending: outbox.pending,
    queuedForThisAlert: outbox.pendingFor(id, () => alertNow()?.client_uuid ?? uuid),
    isWritableHere,
    isReadOnlyByDevice: computed(() => !isWritableHere.value),
    loadCaseFile,
    loadAdvisor,
    loadCommsInbox,
    ...alertActions({
      id,
      write,
      caseFileNow: () => caseFile.value,
    }),
  }) as AlertLifecycle
}
