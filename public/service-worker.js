/*
 * Keeps the page shell and the static assets on the device, so that the application starts without a
 * network. Requests to the REST server are never touched.
 */
const CACHE = 'poe-pwa-v1'
const STATIC_ASSET =
  /\.(css|m?js|woff2?|ttf|otf|eot|svg|png|jpe?g|gif|ico|webp|avif|json|webmanifest|wasm|map)$/i

const scope = new URL(self.registration?.scope ?? self.location.href)
const SHELL = new URL('index.html', scope).href
// The page says so where its browser needs the fallback bundle.
const isFallback = self.location?.search === '?fallback'
const ASSET_LIST = new URL(`asset-list${isFallback ? '-fallback' : ''}.json`, scope).href

const isOwn = (answer) => answer.status === 200 && answer.url.startsWith(scope.origin)
const isPage = (answer) => (answer.headers.get('Content-Type') ?? '').includes('text/html')

/**
 * Where a script is gone or not there yet, a web server fails or answers with the page, and the browser may keep
 * that for good.
 */
async function fetchAsset(request) {
  const answer = await fetch(request)
  if (isOwn(answer) && !isPage(answer)) return answer
  const latest = await fetch(request, { cache: 'reload' })
  if (isPage(latest)) throw new Error('The web server has no such file')
  return latest
}

async function readList(answer) {
  try {
    return answer?.ok ? await answer.json() : []
  } catch {
    return []
  }
}

/**
 * Stores every asset of the deployed version, also of screens not opened yet. Those of the version
 * before stay, for tabs that still run it; older ones go. Tells whether a page with these files can start.
 */
async function storeAssets(files) {
  const cache = await caches.open(CACHE)
  const listed = await fetch(ASSET_LIST, { cache: 'no-cache' })
  const current = isOwn(listed) ? await readList(listed.clone()) : []
  // While a new version is being copied to the web server, the page and the list may be of two versions.
  if (!files.every((path) => current.includes(path))) return false
  const stored = await readList(await cache.match(ASSET_LIST))
  if (!current.length || current.join() === stored.join()) return true
  const waiting = [...current]
  const storeNext = async () => {
    for (let path = waiting.shift(); path; path = waiting.shift()) {
      if (await cache.match(path)) continue
      const answer = await fetchAsset(path)
      if (!isOwn(answer)) throw new Error(`${path} is missing`)
      await cache.put(path, answer)
    }
  }
  // A distant server costs a moment for each file; the page keeps connections of its own.
  await Promise.all([storeNext(), storeNext(), storeNext()])
  const kept = new Set([...current, ...stored].map((path) => new URL(path, scope).href))
  for (const { url } of await cache.keys())
    if (url.startsWith(`${scope.href}assets/`) && !kept.has(url)) await cache.delete(url)
  await cache.put(ASSET_LIST, listed)
  return true
}

/** The files that a page starts with. It names those of the other bundle too. */
const filesOf = (text) =>
  Array.from(text.matchAll(/["'](\/assets\/[^"']+)/g), ([, path]) => path).filter(
    (path) => !path.endsWith('.js') || path.includes('-legacy') === isFallback,
  )

/** The page before stays until the files of the new one are here: it can still start. */
async function storeShell(page) {
  const text = await page.clone().text()
  // A notice of maintenance is a page too, but only the application's own links to its manifest.
  if (!text.includes('manifest.webmanifest')) return
  if (await storeAssets(filesOf(text))) await (await caches.open(CACHE)).put(SHELL, page)
}

/** The first visit was made without this worker: fetch what the next start needs. */
async function storeFirstVisit() {
  if (await caches.match(SHELL)) return
  const answer = await fetch(scope.href, { cache: 'no-cache' })
  if (isOwn(answer) && isPage(answer)) await storeShell(answer)
}

async function openPage(event) {
  try {
    const answer = await fetch(event.request)
    // A file opened in the tab is a navigation too; only the page itself may become the shell.
    if (isOwn(answer) && isPage(answer)) event.waitUntil(storeShell(answer.clone()).catch(() => {}))
    // The application works without its server, also while that has trouble.
    return answer.status >= 500 ? ((await caches.match(SHELL)) ?? answer) : answer
  } catch (failure) {
    const stored = (await caches.match(SHELL)) ?? (await caches.match(event.request))
    if (stored) return stored
    throw failure
  }
}

async function openAsset(event) {
  const cache = await caches.open(CACHE)
  const stored = await cache.match(event.request)
  const refreshed = fetchAsset(event.request).then(
    async (answer) => {
      if (isOwn(answer)) await cache.put(event.request, answer.clone())
      return answer
    },
    (failure) => {
      if (stored) return stored
      throw failure
    },
  )
  if (!stored) return refreshed
  event.waitUntil(refreshed.catch(() => {}))
  return stored
}

self.addEventListener('install', () => self.skipWaiting())

self.addEventListener('activate', (event) => {
  event.waitUntil(
    (async () => {
      const names = await caches.keys()
      await Promise.all(names.filter((name) => name !== CACHE).map((name) => caches.delete(name)))
      await self.clients.claim()
    })(),
  )
})

// The page's word that it has loaded. Not part of the activation, which holds up every navigation.
self.addEventListener('message', (event) => event.waitUntil(storeFirstVisit().catch(() => {})))

self.addEventListener('fetch', (event) => {
  const { request } = event
  if (request.method !== 'GET') return
  let address
  try {
    address = new URL(request.url)
  } catch {
    return
  }
  if (address.origin !== scope.origin || !address.pathname.startsWith(scope.pathname)) return
  // A file that the server keeps may end like an asset.
  if (address.pathname.startsWith(`${scope.pathname}api/`)) return
  if (request.mode === 'navigate') event.respondWith(openPage(event))
  else if (STATIC_ASSET.test(address.pathname)) event.respondWith(openAsset(event))
})
