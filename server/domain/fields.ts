import type { Flag } from '@/db/recordTypes'
import type { Database } from '../store/database'
import type { Row, Table } from '../store/table'
import { now, readTime } from '../times'

export type Body = Record<string, unknown>

const isScalar = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value)

export const text = (value: unknown): string | null =>
  isScalar(value) && value !== '' ? String(value) : null

export const number = (value: unknown): number | null =>
  isScalar(value) && value !== '' && Number.isFinite(Number(value)) ? Number(value) : null

export const flag = (value: unknown): Flag => (value === true || Number(value) === 1 ? 1 : 0)

export const time = (value: unknown): string | null => readTime(value)

export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const version = (value: unknown): number => Math.max(1, Math.floor(number(value) ?? 1))

type Readers = Record<string, (value: unknown) => unknown>
export type FieldsOf<R extends Readers> = { -readonly [K in keyof R]: ReturnType<R[K]> }

/** The fields that a body carries, each in its own form; what it leaves out is left out. */
export function readFields<R extends Readers>(readers: R, body: Body): Partial<FieldsOf<R>> {
  const present = Object.entries(readers).filter(([name]) => body[name] !== undefined)
  return Object.fromEntries(present.map(([name, read]) => [name, read(body[name])])) as Partial<FieldsOf<R>>
}

/** All fields of a record that nobody has filled in. */
export const emptyFields = <R extends Readers>(readers: R): FieldsOf<R> =>
  Object.fromEntries(Object.entries(readers).map(([name, read]) => [name, read(null)])) as FieldsOf<R>

export interface ReceivedRecord extends Row {
  client_uuid: string
  record_version: number
  server_received_at: string
  created_at: string
  updated_at: string
}

/**
 * The one record that stands for all bodies with this `client_uuid`. A repeat lays its fields over the
 * stored ones; a body older than the stored record changes nothing.
 */
export function received<T extends ReceivedRecord>(
  table: Table<T>,
  clientUuid: string,
  sent: Partial<T>,
  initial: () => Omit<T, keyof ReceivedRecord>,
): T {
  const [stored] = table.where('client_uuid', clientUuid)
  const at = now()
  if (!stored)
    return {
      id: table.newId(),
      client_uuid: clientUuid,
      record_version: 1,
      server_received_at: at,
      created_at: at,
      updated_at: at,
      ...initial(),
      ...sent,
    } as T
  if ((sent.record_version ?? stored.record_version) < stored.record_version) return stored
  const isRepeat = Object.entries(sent).every(([name, value]) => stored[name as keyof T] === value)
  return isRepeat ? stored : { ...stored, ...sent, updated_at: at }
}

/** Stores what was sent and answers the record as it stands. `initial` holds what the body does not say. */
export function storeReceived<R extends Readers, T extends ReceivedRecord & FieldsOf<R>>(
  database: Database,
  table: Table<T>,
  readers: R,
  body: Body,
  initial: Omit<T, keyof ReceivedRecord | keyof R>,
): T {
  const sent = readFields(readers, body) as Partial<T>
  const record = received(
    table,
    String(body.client_uuid),
    sent,
    () => ({ ...emptyFields(readers), ...initial }) as unknown as Omit<T, keyof ReceivedRecord>,
  )
  if (table.get(record.id) !== record) database.write(table.change(record))
  return record
}
