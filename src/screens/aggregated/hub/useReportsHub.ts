import { computed, ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { parseRecordTime } from '@/core/recordTime'
import type { AggregatedSubmission, CachedTemplate } from '@/db/aggregatedRecords'
import { dbGetByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { followWrites } from '@/frames/register/followWrites'
import { agoText } from '@/i18n/ago'
import { inHubOrder } from '@/records/reportTemplates'
import { sendWaitingReports } from '@/sync/reportTransmission'
import { useWhileShown } from '@/ui/useWhileShown'
import { readLastTemplateSync, syncPublishedTemplates, templateCountry } from '../templateCache'

const POLL_MS = 30_000
const RECENT = 5

const isWaiting = ({ sync_status }: AggregatedSubmission) => sync_status !== 'SYNCED'

/** Rounded to the nearest: "2m ago", "just now". */
export const reportAge = (time: string, now = Date.now()): string =>
  agoText(now - (parseRecordTime(time)?.getTime() ?? now), Math.round)

const latestFirst = (submissions: readonly AggregatedSubmission[]) =>
  [...submissions].sort((a, b) => ((a.created_at ?? '') < (b.created_at ?? '') ? 1 : -1))

/** What a template's card says of the reports made on it here. */
export function useOfTemplate(submissions: readonly AggregatedSubmission[], id: number) {
  const own = submissions.filter(({ template_id }) => template_id === id)
  return {
    hasDraft: own.some(({ is_local_draft }) => is_local_draft),
    pending: own.filter((report) => isWaiting(report) && !report.is_local_draft).length,
    last: latestFirst(own)[0]?.created_at ?? null,
  }
}

/** The published templates and the latest reports, from this device first. */
export function useReportsHub() {
  const templates = shallowRef<CachedTemplate[]>([])
  const submissions = shallowRef<AggregatedSubmission[]>([])
  const isFirstLoad = ref(true)
  const isSyncing = ref(false)
  const lastSync = ref(readLastTemplateSync())
  /** Whether the server has said what is published. */
  const asked = ref<'not yet' | 'in vain' | 'answered'>('not yet')

  async function loadLocalReports(): Promise<void> {
    const [cached, reports] = await Promise.all([
      dbGetByIndex(STORES.AGGREGATED_TEMPLATES_CACHE, 'country_code', templateCountry()).catch(() => []),
      dbGetByIndex(STORES.AGGREGATED_SUBMISSIONS, 'poe_code', readSignedInUser().poe_code ?? '').catch(
        () => [],
      ),
    ])
    templates.value = inHubOrder(cached)
    submissions.value = reports.filter(({ deleted_at }) => !deleted_at)
    isFirstLoad.value = false
  }

  async function sync() {
    const outcome = await syncPublishedTemplates()
    lastSync.value = readLastTemplateSync()
    if (typeof outcome === 'number') asked.value = 'answered'
    else if (asked.value === 'not yet') asked.value = 'in vain'
    await loadLocalReports()
    return outcome
  }

  /** What the officer asked for; null while it is under way already. */
  async function refresh() {
    if (isSyncing.value) return null
    isSyncing.value = true
    void sendWaitingReports({ atOnce: true })
    try {
      return await sync()
    } finally {
      isSyncing.value = false
    }
  }

  useWhileShown(() => {
    void loadLocalReports()
    void sendWaitingReports({ atOnce: true })
    return followWrites(STORES.AGGREGATED_SUBMISSIONS, loadLocalReports)
  })
  pollWhileShown(() => isSyncing.value || sync(), POLL_MS, { atOnce: true })

  return {
    templates,
    submissions,
    isFirstLoad,
    isSyncing,
    lastSync,
    asked,
    drafts: computed(() => submissions.value.filter(({ is_local_draft }) => is_local_draft).length),
    awaitingSync: computed(() => submissions.value.filter(isWaiting).length),
    recent: computed(() => latestFirst(submissions.value).slice(0, RECENT)),
    refresh,
  }
}
