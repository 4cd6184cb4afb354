import { requestJson } from '@/core/http'
import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import { whenOnlineAgain } from '../whenOnlineAgain'
import { isUsableBundle, type PoeBundle } from './bundle'
import { BUILTIN_POE_BUNDLE } from './builtinBundle'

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
  globalThis.POE_MAIN = data
  const { etag, version } = about
  writeJson(CACHE_KEY, { data, etag, version, fetched_at: Date.now() } satisfies CachedBundle)
  emitPageEvent('poe-main-updated', about)
}

/** Asks the server for a newer bundle. Whatever fails, the present one stays. */
export async function refreshPoeBundle(): Promise<void> {
  if (!globalThis.SERVER_URL) return
  const etag = readCache()?.etag
  const answer = await requestJson<PoeBundle>('/poes/bundle', {
    headers: typeof etag === 'string' && etag ? { 'If-None-Match': etag } : {},
    credentials: 'omit',
  })
  if (!answer.ok || !isUsableBundle(answer.body?.data)) return
  const meta = answer.body.meta
  replacePoeBundle(answer.body.data, {
    etag: answer.header('ETag'),
    version: meta?.version ?? null,
    counts: meta?.counts ?? null,
  })
}

/** Sets `POE_MAIN` at once, from the last stored bundle or the built-in one, and keeps it fresh from now on. */
export function installPoeBundle(): void {
  const stored = readCache()?.data
  globalThis.POE_MAIN = isUsableBundle(stored) ? stored : BUILTIN_POE_BUNDLE
  whenOnlineAgain(refreshPoeBundle)
}
