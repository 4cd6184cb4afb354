import { countryOf } from '@/access/scope'
import type { LocalUserRecord } from '@/db/accountRecord'

/** The whole account as the server takes it; whoever sends it adds a password where there is one. */
export function toUserUploadBody(row: LocalUserRecord, actingUserId: number | null, password?: string) {
  const { assignment } = row
  const code = (name: 'province_code' | 'pheoc_code' | 'district_code' | 'poe_code') =>
    assignment?.[name] || row[name] || null
  const country = countryOf(row)
  return {
    client_uuid: row.client_uuid,
    full_name: row.full_name || row.name,
    username: row.username,
    email: row.email || null,
    phone: row.phone || null,
    role_key: row.role_key,
    country_code: country,
    is_active: row.is_active ? 1 : 0,
    assignment: {
      country_code: assignment?.country_code || country,
      province_code: code('province_code'),
      pheoc_code: code('pheoc_code'),
      district_code: code('district_code'),
      poe_code: code('poe_code'),
      is_primary: 1,
      is_active: 1,
    },
    ...(password && { password }),
    user_id: actingUserId,
  }
}
