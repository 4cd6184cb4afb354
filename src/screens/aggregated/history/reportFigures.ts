import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { t, tCount, tWith } from '@/i18n/displayLanguage'
import { daysCovered } from '../submissionPeriod'

/** A report as the server lists it, or as it lies on this device. */
export type ReportItem = Pick<AggregatedSubmission, 'client_uuid'> &
  Partial<AggregatedSubmission> & { submitted_by_name?: string | null; user_full_name?: string | null }

export const HIGH_RATE = 20

const count = (value: unknown): number => Number(value) || 0

export const sumOver = (
  items: readonly ReportItem[],
  field: 'total_screened' | 'total_symptomatic',
): number => items.reduce((sum, item) => sum + count(item[field]), 0)

export const submitterOf = ({ submitted_by_name, user_full_name }: ReportItem): string =>
  submitted_by_name || user_full_name || t('Unknown')

/** What a report says of itself, and whether it can be right. */
export function figuresOf(item: ReportItem) {
  const [screened, ill, well, male, female] = [
    item.total_screened,
    item.total_symptomatic,
    item.total_asymptomatic,
    item.total_male,
    item.total_female,
  ].map(count) as [number, number, number, number, number]
  const [start = '', end = ''] = [item.period_start, item.period_end].map((time) => time ?? '')
  const genders = male + female
  return {
    screened,
    ill,
    well,
    male,
    female,
    genders,
    rate: screened ? Math.round((ill / screened) * 100) : 0,
    days: daysCovered(start.slice(0, 10), end.slice(0, 10)),
    gendersFit: genders === screened,
    symptomsFit: ill + well === screened,
    periodFits: Boolean(start) && start < end,
  }
}

export function qualityChecks(item: ReportItem): { holds: boolean; text: string }[] {
  const { gendersFit, symptomsFit, periodFits, days } = figuresOf(item)
  return [
    {
      holds: gendersFit,
      text: gendersFit
        ? t('Male + Female adds up to total screened')
        : t('Male + Female does NOT add up to total screened — please review and re-submit.'),
    },
    {
      holds: symptomsFit,
      text: symptomsFit
        ? t('With-symptoms + No-symptoms adds up to total screened')
        : t('With-symptoms + No-symptoms does NOT add up to total screened — please review.'),
    },
    {
      holds: periodFits,
      text: periodFits
        ? tWith('Reporting period covers {days} (start before end)', { days: tCount(days, 'day') })
        : t('Reporting period is invalid — start date is on/after end date.'),
    },
  ]
}
