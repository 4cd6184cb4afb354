import { listedFor } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson, type Listed, type RequestOptions } from '@/core/http'
import { REGISTER_PAGE_SIZE } from '@/frames/register/registerList'
import type { PageRequest } from '@/frames/register/storedRegister'
import { readCase, type CaseItem, type ServerCaseCopy } from '@/records/caseCopy'
import { filterQueries, type CaseFilters } from './caseFilters'

/* What the server's register of cases answers. Anything but a clear success is no answer. */

async function ask<T>(path: string, query: RequestOptions['query'] = {}) {
  const { id } = readSignedInUser()
  if (!id) return null
  return requestJson<T>(`/screening-records${path}`, {
    query: { user_id: id, ...query },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
}

/** A page of what the filters let through, or of what changed since a time; null without the whole answer. */
export async function fetchScreeningRecords(
  filters: CaseFilters,
  { page, size = REGISTER_PAGE_SIZE, changedSince }: PageRequest,
): Promise<Listed<CaseItem> | null> {
  const queries = changedSince === undefined ? filterQueries(filters) : [{ updated_after: changedSince }]
  const user = readSignedInUser()
  const answers = await Promise.all(queries.map((query) => ask('', { page, per_page: size, ...query })))
  const found = answers.map((answer) => listedFor<CaseItem>(user, answer)).filter((listed) => listed !== null)
  // A code that the server doesn't know stands in none of its cases.
  const refused = answers.filter((answer) => answer?.status === 422)
  if (!found.length || found.length + refused.length < queries.length) return null
  const total = found.reduce((sum, listed) => sum + (listed.total ?? NaN), 0)
  return {
    items: found.flatMap(({ items }) => items),
    total: Number.isNaN(total) ? null : total,
    page,
    pages: Math.max(...found.map(({ pages }) => pages ?? 1)),
  }
}

/** The screening and the referral of a case, as the server or the device has them. */
export interface LinkedScreening {
  id?: number | string | null
  gender?: string | null
  temperature_value?: number | null
  temperature_unit?: string | null
  screener_name?: string | null
  captured_at?: string | null
  record_status?: string | null
}
export interface LinkedReferral {
  id?: number | string | null
  status?: string | null
  priority?: string | null
  opened_at?: string | null
  closed_at?: string | null
}

export type CaseAnswer = ServerCaseCopy & {
  opener_role?: string | null
  notification?: LinkedReferral | null
  primary_screening?: LinkedScreening | null
}

export async function fetchScreeningRecord(id: number | string): Promise<CaseAnswer | null> {
  const answer = await ask<CaseAnswer>(`/${encodeURIComponent(String(id))}`)
  const told = answer?.ok && answer.body?.success === true ? answer.body.data : null
  return told ? readCase(told) : null
}
