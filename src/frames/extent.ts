import { t, tWith } from '@/i18n/displayLanguage'

/**
 * How much of what a list speaks about it holds: everything; the newest, with older pages still on the server; or
 * what this device has kept, while the server does not answer. "None" is said of everything alone.
 */
export type Extent = 'all' | 'newest' | 'stored'

/** A count of what the list holds, for a figure. */
export const countWithin = (count: number, extent: Extent): number | string => {
  if (extent === 'all') return count
  return count ? `${count}+` : '–'
}

/** What an empty list says in place of "none". */
export function noneWithin(extent: Exclude<Extent, 'all'>, held: number): { title: string; text: string } {
  return extent === 'newest'
    ? {
        title: tWith('None among the {count} newest', { count: held }),
        text: t('Older ones are not loaded yet.'),
      }
    : {
        title: t('None on this device'),
        text: t('There may be others. They appear here once the server answers.'),
      }
}
