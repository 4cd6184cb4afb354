import { computed, reactive, shallowRef } from 'vue'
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
  const counted = shallowRef({ days: {}, stats: null as RegisterStatistics | null })
  const trend = shallowRef<TrendDay[]>([])

  const areChosen = (days: object) => isSame(days, countedDates(filters))

  async function refreshAnalytics(withTrend: boolean): Promise<void> {
    const days = countedDates(filters)
    const [stats, series] = await Promise.all([
      fetchServerStats(filters),
      withTrend ? fetchServerTrend() : null,
    ])
    // Without an answer those of the same days stay.
    if (areChosen(days) && (stats || !areChosen(counted.value.days))) counted.value = { days, stats }
    trend.value = series ?? trend.value
  }

  const sheet = useRecordSheet({ logName: '[PR]', detailOf, load: loadDetail })
  const register = useRegister(primaryRegister, {
    filters,
    sheet,
    onAnswer: (to) => void refreshAnalytics(to === 'list'),
  })
  /** Those of other days stay until the next ones come, not where none will. */
  const statistics = computed(() =>
    register.list.isAnswered || areChosen(counted.value.days) ? counted.value.stats : null,
  )
  return { register, sheet, statistics, trend }
}

export type PrimaryRegister = ReturnType<typeof usePrimaryRegister>
