/** What the form asks of the page that shows it. */
export interface CaseFormHost {
  /** Says something that the officer must have read before going on. */
  tell: (text: string, about?: string) => void
  /** Leaves the form for another page, which takes its place. */
  leaveFor: (path: string) => void
}
