import { ref } from 'vue'

declare global {
  var __poeFetchIntercepted: boolean | undefined
}

/** A request whose address holds one of these goes on behind the screens. */
const BACKGROUND_URL_MARKERS: readonly string[] = Object.freeze([
  '/sync',
  '/primary-screenings',
  '/secondary-screenings',
  '/outbox',
  '/geo/',
  '/reference/',
  '/heartbeat',
  '/up',
  'notification_id=',
  'per_page=1',
])

/** How many requests that a user waits for are in flight. */
export const foregroundRequestCount = ref(0)

function addressOf(input: RequestInfo | URL): string {
  return typeof input === 'object' && 'url' in input ? input.url : String(input)
}

/** Counts the page's foreground requests; everything else passes through unchanged. */
export function installRequestCounter(): void {
  if (globalThis.__poeFetchIntercepted) return
  globalThis.__poeFetchIntercepted = true
  const send = globalThis.fetch.bind(globalThis)

  globalThis.fetch = async (input, init) => {
    const method = (init?.method ?? 'GET').toUpperCase()
    const address = addressOf(input)
    if (method === 'OPTIONS' || BACKGROUND_URL_MARKERS.some((marker) => address.includes(marker)))
      return send(input, init)
    foregroundRequestCount.value += 1
    try {
      return await send(input, init)
    } finally {
      foregroundRequestCount.value = Math.max(0, foregroundRequestCount.value - 1)
    }
  }
}
