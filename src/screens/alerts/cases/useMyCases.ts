import { computed, readonly, ref, shallowRef, watch } from 'vue'
import { readSignedInUser } from '@/access/session'
import { listedIn } from '@/core/http'
import type { AlertView } from '@/db/alertTypes'
import type { AlertLifecycle } from '@/frames/alerts/alertLifecycle'
import { openAlert } from '@/frames/alerts/openAlert'
import { onSight } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { t } from '@/i18n/displayLanguage'
import { alertWithUnsent, momentNow } from '@/sync/alerts/alertChanges'
import { sendOnce, useAlertOutbox } from '@/sync/alerts/alertOutbox'
import { alertApiRequest } from '@/sync/alerts/alertRequest'
import { listCachedCaseFiles } from '@/sync/alerts/caseFileCache'
import { confirmDialog } from '@/ui/dialogs'
import type { ToastColour } from '@/ui/toast'
import { useWhileShown } from '@/ui/useWhileShown'
import { CLOSED_ALREADY } from '../alertWords'
import type { Extent } from '@/frames/extent'

const MOST_SHOWN = 100

/** Alerts as they were told at a moment. */
interface Told {
  alerts: readonly AlertView[]
  at: number
}
const NONE: Told = { alerts: [], at: 0 }

/** The officer's own alerts, and what can be done to them without opening them. */
export function useMyCases(say: (message: string, colour: ToastColour) => unknown) {
  const online = useOnline()
  const fromServer = shallowRef(NONE)
  const cached = shallowRef(NONE)
  const isLoading = ref(false)
  /** Whether the server has answered the latest question: without it an empty list says nothing. */
  const isAnswered = ref(false)
  const hasOlder = ref(false)
  const extent = computed<Extent>(() =>
    !isAnswered.value || !online.value ? 'stored' : hasOlder.value ? 'newest' : 'all',
  )
  const acknowledging = ref<number | null>(null)
  /** The alert whose closing is being prepared, and the one that is being closed. */
  const preparing = ref<number | null>(null)
  const closing = shallowRef<AlertLifecycle | null>(null)
  const isClosing = ref(false)
  let isShown = false
  let lastAsked = 0

  const alerts = computed(() => {
    const told = fromServer.value.alerts.length ? fromServer.value : cached.value
    return told.alerts.map((alert) => alertWithUnsent(alert, told.at))
  })

  async function load(): Promise<void> {
    const uid = Number(readSignedInUser().id)
    if (!uid) return
    const at = momentNow()
    cached.value = { alerts: listCachedCaseFiles().flatMap(({ alert }) => alert ?? []), at }
    if (!online.value) return void (isAnswered.value = false)
    const asked = ++lastAsked
    isLoading.value = true
    const answer = await alertApiRequest('GET', `/alerts?per_page=${MOST_SHOWN}`, { uid })
    if (asked !== lastAsked) return
    isLoading.value = false
    const listed = listedIn<AlertView>(answer) ?? listedIn<AlertView>(answer, 'alerts')
    isAnswered.value = listed !== null
    if (!listed) return
    fromServer.value = { alerts: listed.items, at }
    hasOlder.value = (listed.pages ?? 1) > 1
  }

  let isAsking = false

  /** Sent at once or not at all: it says who has taken the alert now. */
  async function acknowledge({ id, client_uuid, alert_code }: AlertView): Promise<void> {
    if (!online.value) return void say(t('You are offline. Connect to acknowledge.'), 'warning')
    if (isAsking) return
    isAsking = true
    const isSure = await confirmDialog({
      title: t('Acknowledge alert?'),
      message: `${alert_code || t('This alert')} ${t('— records you as the responding officer.')}`,
      confirm: t('Acknowledge'),
    }).finally(() => (isAsking = false))
    if (!isSure) return

    acknowledging.value = id
    const { ok, status } = await sendOnce({
      kind: 'acknowledge',
      method: 'PATCH',
      path: `/alerts/${id}/acknowledge`,
      body: {},
      uid: Number(readSignedInUser().id),
      alert_id: id,
      alert_uuid: client_uuid,
    })
    acknowledging.value = null
    if (!status) return void say(t('Network error — please try again.'), 'danger')
    if (ok) void say(t('Alert acknowledged.'), 'success')
    else void say(`${t('Acknowledge failed')} (HTTP ${status}).`, 'danger')
    // Refused, it has often been taken by somebody else.
    await load()
  }

  /** Opens the closing of this alert. What it writes goes to this alert, whatever is opened next. */
  async function startClosing(shown: AlertView): Promise<void> {
    if (preparing.value !== null) return
    preparing.value = shown.id
    const alert = openAlert(shown.id, shown.client_uuid)
    await alert.loadCaseFile()
    preparing.value = null
    if (!isShown) return
    // A closing starts from what is recorded, and no closed alert is closed over.
    if (!alert.caseFile) return void say(alert.lastError?.message ?? t('Could not load case file.'), 'danger')
    if (alert.caseFile.alert?.status === 'CLOSED') {
      void say(t(CLOSED_ALREADY), 'warning')
      return load()
    }
    alert.startClosing(shown)
    closing.value = alert
    isClosing.value = true
  }

  watch(isClosing, (isOpen) => {
    if (!isOpen) requestAnimationFrame(() => void load())
  })
  watch(online, (isOnline) => {
    if (isOnline) void load()
  })
  // Another tab may have sent what was done here: what became of it the server tells once all is out.
  watch(useAlertOutbox().pending, (left) => {
    if (isShown && !left) void load()
  })
  useWhileShown(() => {
    isShown = true
    void load()
    return () => {
      isShown = false
    }
  })
  onSight(load)

  return {
    alerts,
    isLoading: readonly(isLoading),
    isAnswered: readonly(isAnswered),
    extent,
    acknowledging: readonly(acknowledging),
    preparing: readonly(preparing),
    closing,
    isClosing,
    reload: load,
    acknowledge,
    startClosing,
  }
}
