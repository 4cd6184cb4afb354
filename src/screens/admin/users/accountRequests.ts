import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { listedIn, requestJson, type ApiResponse, type RequestOptions } from '@/core/http'
import type { ServerAccount } from './storedAccounts'

const timeoutMs = APP_CONFIG.SYNC_TIMEOUT_MS

export interface AccountAnswer {
  /** 0 when nothing readable came: what was sent stays to be sent. */
  status: number
  isTaken: boolean
  id: number | null
  message: string | null
  /** The first message of each field that the server objects to. */
  faults: Record<string, string>
  /** All that the server said, or `HTTP <status>`-like words in its place. */
  why: (otherwise: string) => string
}

/** Field messages stand in one of three places; each is a list or a single text. */
function faultsOf(body: ApiResponse | null): Record<string, string[]> {
  const places = [body?.errors, (body?.error as { errors?: unknown })?.errors, body?.error?.validation_errors]
  const found = places.find((place) => place && typeof place === 'object') as Record<string, unknown>
  return Object.fromEntries(
    Object.entries(found ?? {}).map(([field, texts]) => [field, [texts].flat().map(String)]),
  )
}

/** Sends one account. Its status alone tells what became of it. */
export async function sendAccount(
  path: string,
  method: RequestOptions['method'],
  body: object,
): Promise<AccountAnswer> {
  const result = await requestJson<{ id?: number | string }>(path, { method, body, timeoutMs })
  const isUnheard = result.failure !== null || (result.ok && !result.body)
  const faults = faultsOf(result.body)
  const said = result.body?.message || Object.values(faults).flat().join(' ')
  return {
    status: isUnheard ? 0 : result.status,
    isTaken: !isUnheard && result.ok,
    id: Number(result.body?.data?.id) || null,
    message: result.body?.message || null,
    faults: Object.fromEntries(Object.entries(faults).map(([field, [first = '']]) => [field, first])),
    why: (otherwise) => said || otherwise,
  }
}

/** The accounts that the signed-in administrator may see; null when no usable answer came. */
export async function fetchAccounts(
  filter: { poe_code?: string | null; role_key?: string | null } = {},
): Promise<ServerAccount[] | null> {
  const { id, poe_code } = readSignedInUser()
  const answer = await requestJson('/users', {
    query: { user_id: id, poe_code: poe_code && (filter.poe_code || poe_code), role_key: filter.role_key },
    headers: { 'Content-Type': 'application/json' },
    timeoutMs,
  })
  return listedIn<ServerAccount>(answer)?.items ?? null
}
