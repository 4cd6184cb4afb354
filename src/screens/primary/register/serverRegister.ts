import { listedFor } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { listedIn, requestJson, type RequestOptions } from '@/core/http'
import type { PageRequest } from '@/frames/register/storedRegister'
import type { ScreeningItem } from '@/records/screeningCopy'
import { countedDates, filterQuery, pageQuery, type RegisterFilters } from './filters'

/* What the server's register of screenings answers. Anything but a clear success is no answer. */

async function ask<T>(path: string, query: RequestOptions['query'] = {}) {
  const { id } = readSignedInUser()
  if (!id) return null
  return requestJson<T>(`/primary-records${path}`, {
    query: { user_id: id, ...query },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
}

async function read<T>(path: string, query?: RequestOptions['query']): Promise<T | null> {
  const answer = await ask<T>(path, query)
  return answer?.ok && answer.body?.success === true ? (answer.body.data ?? null) : null
}

export async function fetchServerPage(filters: RegisterFilters, request: PageRequest) {
  const user = readSignedInUser()
  const answer = await ask('', {
    ...pageQuery(request),
    ...(request.changedSince === undefined ? filterQuery(filters) : { updated_after: request.changedSince }),
  })
  return listedFor<ScreeningItem>(user, answer)
}

export interface RegisterStatistics {
  windowed?: { symptomatic_rate?: number | null; referral_pickup_rate?: number | null } | null
  today?: { total?: number; vs_yesterday?: number; open_referrals?: number } | null
  by_gender?: { MALE?: number; FEMALE?: number } | null
  /** Over all time. */
  sync_health?: { synced?: number; unsynced?: number; failed?: number } | null
}

export const fetchServerStats = (filters: RegisterFilters) =>
  read<RegisterStatistics>('/stats', countedDates(filters))

export interface TrendDay {
  date: string
  total?: number
  symptomatic?: number
}

export const fetchServerTrend = async (): Promise<TrendDay[] | null> =>
  listedIn<TrendDay>(await ask('/trend', { days: 7 }), 'series')?.items ?? null

/** What became of a screening: only the server knows. */
export interface ReferralChain {
  notification: {
    client_uuid?: string
    status?: string
    priority?: string
    opened_at?: string | null
    closed_at?: string | null
  } | null
  secondary_case: {
    case_status?: string
    risk_level?: string | null
    syndrome_classification?: string | null
    final_disposition?: string | null
    opened_at?: string | null
    opener_name?: string | null
  } | null
  alert: { alert_code?: string; status?: string; routed_to_level?: string | null } | null
}

export type DetailAnswer = ScreeningItem & Partial<ReferralChain>

export const fetchServerDetail = (id: number | string) =>
  read<DetailAnswer>(`/${encodeURIComponent(String(id))}`)
