import { formatCalendarDate, formatRecordTime } from '@/core/recordTime'
import type { ReportItem } from './reportFigures'

export const periodText = ({ period_start, period_end }: ReportItem): string =>
  `${formatCalendarDate(period_start)} → ${formatCalendarDate(period_end)}`

export const momentText = (time: unknown): string =>
  formatRecordTime(time, {
    day: '2-digit',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
    hour12: false,
  })
