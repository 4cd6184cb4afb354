import { requestJson, type RequestResult } from '@/core/http'
import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import { whenOnlineAgain } from '../whenOnlineAgain'
import { isUsableBundle, type PoeBundle } from './bundle'
import { BUILTIN_POE_BUNDLE } from './builtinBundle'
import { keepFormerNames } from './poeNames'

declare global {
  /** The points of entry in force. Replaced as a whole, never changed in place. */
  var POE_MAIN: PoeBundle
}

const CACHE_KEY = 'poe_main_cache_v1'

interface CachedBundle {
  data: PoeBundle
  etag: string | null
  version: unknown
  fetched_at: number
}

const readCache = () => readJson<Partial<CachedBundle> | null>(CACHE_KEY)

/** Puts a bundle in force, keeps it for the next start and tells every reader. */
function replacePoeBundle(
  data: PoeBundle,
  about: { etag: string | null; version: unknown; counts: unknown; source?: string },
): void {
  keepFormerNames(globalThis.POE_MAIN, data)
  globalThis.POE_MAIN = data
  const { etag, version } = about
  writeJson(CACHE_KEY, { data, etag, version, fetched_at: Date.now() } satisfies CachedBundle)
  emitPageEvent('poe-main-updated', about)
}

function takeBundle({ body, header }: RequestResult<PoeBundle>, source?: string): void {
  const meta = body?.meta
  replacePoeBundle(body!.data!, {
    etag: header('ETag'),
    version: meta?.version ?? null,
    counts: meta?.counts ?? null,
    ...(source && { source }),
  })
}

/** Asks the server for a newer bundle. Whatever fails, the present one stays. */
export async function refreshPoeBundle(): Promise<void> {
  if (!globalThis.SERVER_URL) return
  const etag = readCache()?.etag
  const answer = await requestJson<PoeBundle>('/poes/bundle', {
    headers: typeof etag === 'string' && etag ? { 'If-None-Match': etag } : {},
    credentials: 'omit',
  })
  if (answer.ok && isUsableBundle(answer.body?.data)) takeBundle(answer)
}

/** Takes the server's bundle as it is after a change that was made here: it may have lost its last point of entry. */
export async function refetchPoeBundle(): Promise<void> {
  if (!globalThis.SERVER_URL) return
  const answer = await requestJson<PoeBundle>('/poes/bundle', { credentials: 'omit' })
  const data = answer.body?.data
  if (answer.ok && Array.isArray(data?.poes) && Array.isArray(data.administrative_groups))
    takeBundle(answer, 'points-of-entry-screen')
}

/** Sets `POE_MAIN` at once, from the last stored bundle or the built-in one, and keeps it fresh from now on. */
export function installPoeBundle(): void {
  const stored = readCache()?.data
  globalThis.POE_MAIN = isUsableBundle(stored) ? stored : BUILTIN_POE_BUNDLE
  whenOnlineAgain(refreshPoeBundle)
}
