import type { SyncFields } from './recordTypes'

type Versioned = Pick<SyncFields, 'record_version'>

/** Records of earlier builds may lack a version; they are at their first. */
export const versionOf = (record: Versioned): number => Number(record.record_version) || 1

/** What a rewrite of the record carries. */
export const nextVersion = (record: Versioned): number => versionOf(record) + 1
