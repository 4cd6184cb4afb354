import { describe, expect, it } from 'vitest'
import { getDeviceId } from './device'
import type { SecondaryCase } from './recordTypes'
import { asServerCopy, baseOf, hasUnsentWork, takeOver } from './serverCopy'

const record = (fields: Partial<SecondaryCase>) => ({ client_uuid: 'c', ...fields }) as SecondaryCase

describe('has unsent work', () => {
  it.each([
    ['not sent', { sync_status: 'UNSYNCED', record_version: 1 }, true],
    ['refused', { sync_status: 'FAILED', record_version: 1 }, true],
    ['sent', { sync_status: 'SYNCED', record_version: 3, last_synced_record_version: 3 }, false],
    ['edited since', { sync_status: 'SYNCED', record_version: 4, last_synced_record_version: 3 }, true],
    ['sent by an older build', { sync_status: 'SYNCED', record_version: 1, device_id: getDeviceId() }, true],
    ['copied by an older build', { sync_status: 'SYNCED', record_version: 1, device_id: 'SERVER' }, false],
  ] as const)('%s', (_name, fields, expected) => {
    expect(hasUnsentWork(record(fields))).toBe(expected)
  })
})

describe('what the server answers', () => {
  const held = record({
    ...asServerCopy({ record_version: 2 }),
    case_status: 'IN_PROGRESS',
    risk_level: 'HIGH',
    officer_notes: 'of this device',
  })
  const closed = { case_status: 'CLOSED', risk_level: 'CRITICAL', record_version: 3 } as const

  it('is laid over the stored record, and what it leaves out stays', () => {
    const taken = takeOver(held, { ...closed, officer_notes: undefined })
    expect(taken).toMatchObject({ ...closed, officer_notes: 'of this device', server_version: 3 })
    expect(hasUnsentWork(taken)).toBe(false)
    expect(takeOver(taken, closed)).toBe(taken)
  })

  it('is laid under what was changed here and not sent yet', () => {
    const edited = record({ ...held, base: baseOf(held), sync_status: 'UNSYNCED', risk_level: 'LOW' })
    const taken = takeOver(edited, { ...closed, officer_notes: 'of another' })
    expect(taken).toMatchObject({ case_status: 'CLOSED', risk_level: 'LOW', officer_notes: 'of another' })
    expect(hasUnsentWork(taken)).toBe(true)
    expect(takeOver(taken, { ...closed, record_version: 4, risk_level: 'MEDIUM' }).risk_level).toBe('LOW')
  })

  it('changes nothing of a record that the server never had, and nothing newer', () => {
    const edited = { ...held, sync_status: 'UNSYNCED' as const }
    expect(takeOver(edited, closed)).toBe(edited)
    const newer = takeOver(held, { ...closed, record_version: 5 })
    expect(takeOver(newer, { case_status: 'OPEN', record_version: 4 })).toBe(newer)
  })

  it('is news though this device has counted its own marks since the upload', () => {
    const marked = { ...held, record_version: 4, last_synced_record_version: 4 }
    expect(takeOver(marked, closed)).toMatchObject({ case_status: 'CLOSED', record_version: 4 })
  })
})
