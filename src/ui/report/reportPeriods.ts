/** What a report may cover. The labels stand in its filter and, in English, on paper. */
export const PERIODS = [
  { value: 'today', label: 'Today' },
  { value: '7d', label: 'Last 7 days' },
  { value: '30d', label: 'Last 30 days' },
  { value: '90d', label: 'Last 90 days' },
  { value: 'all', label: 'All time' },
] as const

export const periodLabel = (period: string): string =>
  PERIODS.find(({ value }) => value === period)?.label ?? period
