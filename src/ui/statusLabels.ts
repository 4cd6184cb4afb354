const SYNC_LABELS = new Map([
  ['SYNCED', 'Uploaded'],
  ['UNSYNCED', 'Waiting to upload'],
  ['PENDING', 'Waiting to upload'],
  ['FAILED', 'Upload failed'],
  ['QUARANTINED', 'Stuck — contact support'],
  ['UNKNOWN', 'Status unknown'],
])

const OPERATIONAL_LABELS = new Map([
  ['NORMAL', 'Operating normally'],
  ['OPERATIONAL', 'Operating normally'],
  ['STANDBY', 'On standby'],
  ['WARNING', 'Needs attention'],
  ['CRITICAL', 'Needs urgent attention'],
  ['OFFLINE', 'Offline'],
  ['UNKNOWN', 'Status unknown'],
])

/** A status outside the table is shown as it was written. */
const labelFrom =
  (labels: ReadonlyMap<string, string>) =>
  (status: unknown): string =>
    status == null ? '' : (labels.get(String(status).toUpperCase()) ?? String(status))

export const syncStatusLabel = labelFrom(SYNC_LABELS)
export const operationalStatusLabel = labelFrom(OPERATIONAL_LABELS)
