import type { UploadState } from './uploadState'

/** What a register calls its things. English; the page translates what is a phrase. */
export interface RegisterWords<Row extends UploadState> {
  title: string
  eyebrow: string
  loading: string
  /** In place of an empty list: after a search, and under filters. */
  noMatch: string
  noneFound: string
  showAll: string
  /** Below a list that is not ordered by time and holds as many as it ever will. */
  full?: string
  /** After the number of those that wait, in the header and in the footer. */
  waiting: string
  notUploaded: string
  offline: (cached: number) => string
  damaged: {
    title: (count: number) => string
    hint: string
    retry: string
    delete: string
    nameOf: (row: Row) => string
    noteOf?: (row: Row) => string
  }
}
