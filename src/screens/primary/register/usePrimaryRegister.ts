import { reactive, shallowRef } from 'vue'
import { isSame } from '@/db/merge'
import { useRecordSheet } from '@/frames/register/useRecordSheet'
import { useRegister } from '@/frames/register/useRegister'
import { countedDates, NO_FILTERS, type RegisterFilters } from './filters'
import { primaryRegister } from './primaryRegister'
import { detailOf, loadDetail } from './recordDetail'
import { fetchServerStats, fetchServerTrend, type RegisterStatistics, type TrendDay } from './serverRegister'

/** The register's list, the sheet of one record, and the server's analytics. */
export function usePrimaryRegister() {
  const filters = reactive<RegisterFilters>({ ...NO_FILTERS, from: '', to: '' })
  const statistics = shallowRef<RegisterStatistics | null>(null)
  const trend = shallowRef<TrendDay[]>([])

  /** The days may be others by the time of an answer. */
  async function refreshAnalytics(withTrend: boolean): Promise<void> {
    const days = countedDates(filters)
    const [stats, series] = await Promise.all([
      fetchServerStats(filters),
      withTrend ? fetchServerTrend() : null,
    ])
    if (isSame(days, countedDates(filters))) statistics.value = stats ?? statistics.value
    trend.value = series ?? trend.value
  }

  const sheet = useRecordSheet({ logName: '[PR]', detailOf, load: loadDetail })
  const register = useRegister(primaryRegister, {
    filters,
    sheet,
    onAnswer: (to) => void refreshAnalytics(to === 'list'),
  })
  return { register, sheet, statistics, trend }
}

export type PrimaryRegister = ReturnType<typeof usePrimaryRegister>
