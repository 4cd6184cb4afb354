import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { listedIn, requestJson, type RequestOptions } from '@/core/http'
import { REGISTER_PAGE_SIZE } from '@/frames/register/registerList'
import type { PageRequest } from '@/frames/register/storedRegister'
import type { CaseItem, ServerCaseCopy } from '@/records/caseCopy'
import { filterQuery, type CaseFilters } from './caseFilters'

/* What the server's register of cases answers. Anything but a clear success is no answer. */

async function ask<T>(path: string, query: RequestOptions['query'] = {}) {
  const { id } = readSignedInUser()
  if (!id) return null
  return requestJson<T>(`/screening-records${path}`, {
    query: { user_id: id, ...query },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
}

export const fetchScreeningRecords = async (
  filters: CaseFilters,
  { page, size = REGISTER_PAGE_SIZE, changedSince }: PageRequest,
) =>
  listedIn<CaseItem>(
    await ask('', {
      page,
      per_page: size,
      ...(changedSince === undefined ? filterQuery(filters) : { updated_after: changedSince }),
    }),
  )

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
  return answer?.ok && answer.body?.success === true ? (answer.body.data ?? null) : null
}
