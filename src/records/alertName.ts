import type { CaseFile } from './caseFile'

/** How officers know an alert: by its traveller and its code. */
export const alertName = ({ alert, screening }: CaseFile): string =>
  [screening?.traveler_full_name || alert?.traveler_full_name, alert?.alert_code].filter(Boolean).join(' · ')
