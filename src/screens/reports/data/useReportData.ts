import { computed, ref, shallowRef, type ShallowRef } from 'vue'
import { readSignedInUser, type SessionRecord } from '@/access/session'
import { messageOf } from '@/core/errors'
import { pullFrom } from './period'
import { isNationalUser } from './scope'
import { useAutoRefresh } from './useAutoRefresh'

/** Whatever the server does, the screen shows what it has after this time. */
const LONGEST_WAIT_MS = 12_000

interface Source<Row> {
  read: Readonly<ShallowRef<number>>
  count: () => Promise<number>
  all: () => Promise<Row[]>
}
interface ServerSource<Row> extends Source<Row> {
  pull: (user: Partial<SessionRecord>, dateFrom: string) => Promise<Row[]>
}

/** One kind of row on a report's screen. */
export interface ReportList<Row = unknown> {
  rows: Readonly<ShallowRef<readonly Row[]>>
  source: Source<Row>
  readLocal: (user: Partial<SessionRecord>) => Promise<void>
  pull?: (user: Partial<SessionRecord>, dateFrom: string) => Promise<void>
}

/** Everything on the device, whoever's it is. */
export function plainList<Row>(source: Source<Row>): ReportList<Row> {
  const rows = shallowRef<readonly Row[]>([])
  const readLocal = async () => void (rows.value = await source.all())
  return { rows, source, readLocal }
}

/** What the signed-in user may see: the device's own records, and those that only the server has. */
export function scopedList<Row extends { uuid: string; poe: string }>(
  source: ServerSource<Row>,
): ReportList<Row> {
  const rows = shallowRef<readonly Row[]>([])
  let pulled: readonly Row[] = []

  async function readLocal(user: Partial<SessionRecord>): Promise<void> {
    const all = await source.all()
    const own = isNationalUser(user) || !user.poe_code ? all : all.filter(({ poe }) => poe === user.poe_code)
    const missing = new Map(pulled.map((row) => [row.uuid, row]))
    if (missing.size) for (const { uuid } of own) missing.delete(uuid)
    rows.value = missing.size ? own.concat([...missing.values()]) : own
  }

  async function pull(user: Partial<SessionRecord>, dateFrom: string): Promise<void> {
    const latest = await source.pull(user, dateFrom)
    if (!latest.length) return
    pulled = latest
    await readLocal(user)
  }
  return { rows, source, readLocal, pull }
}

/**
 * Keeps a report's rows fresh while its screen is shown: first what the device has, then what the server adds.
 */
export function useReportData(
  lists: readonly ReportList[],
  { logName, period, lateText }: { logName: string; period: () => string; lateText?: string },
) {
  const loading = ref(true)
  /** Once true it stays so: from then on there are figures to show, if only zeros. */
  const ready = ref(false)
  const refreshedAt = ref<number | null>(null)
  const total = ref(0)
  let running: Promise<void> | null = null

  const isReading = ref(false)
  const show = () => void (ready.value = true)

  async function readDevice(user: Partial<SessionRecord>): Promise<void> {
    isReading.value = true
    try {
      const counts = await Promise.all(lists.map(({ source }) => source.count()))
      total.value = counts.reduce((sum, count) => sum + count, 0)
      await Promise.all(lists.map((list) => list.readLocal(user)))
    } catch (error) {
      console.warn(`${logName} load error`, messageOf(error))
    } finally {
      isReading.value = false
    }
  }

  async function run(): Promise<void> {
    const watchdog = setTimeout(() => {
      loading.value = false
      // Many records on an old phone: their progress says more than an empty report.
      if (ready.value || isReading.value) return
      if (lateText) console.warn(lateText)
      show()
    }, LONGEST_WAIT_MS)
    try {
      const user = readSignedInUser()
      await readDevice(user)
      if (lists.some(({ rows }) => rows.value.length)) show()
      if (navigator.onLine && user.id) {
        const dateFrom = pullFrom(period())
        await Promise.all(lists.map((list) => list.pull?.(user, dateFrom)))
      }
      refreshedAt.value = Date.now()
    } catch (error) {
      console.debug(`${logName} server fetch skipped:`, messageOf(error))
    } finally {
      clearTimeout(watchdog)
      loading.value = false
      show()
    }
  }

  const refreshQuietly = () => (running ??= run().finally(() => (running = null)))
  /** On the officer's wish, who sees that something happens. */
  function loadReport(): Promise<void> {
    loading.value = true
    return refreshQuietly()
  }
  useAutoRefresh(refreshQuietly)

  const progress = computed(() => ({
    value: Math.min(
      total.value,
      lists.reduce((sum, { source }) => sum + source.read.value, 0),
    ),
    max: total.value,
  }))
  return { loading, ready, refreshedAt, progress, loadReport }
}

export type ReportData = ReturnType<typeof useReportData>
