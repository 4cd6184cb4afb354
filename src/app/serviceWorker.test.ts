import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { beforeEach, expect, it, vi } from 'vitest'

const ORIGIN = 'https://health.example'
const script = readFileSync('public/service-worker.js', 'utf8')

/** What the site serves now; a path that is missing cannot be reached. */
let site: Record<string, string>
/** What the browser keeps for good, unless it is asked for past its own cache. */
let kept: Record<string, string>
let status = 200
const MISSING = '<h1>404</h1>'
/** The application's page in one of its versions. */
const page = (version: string) =>
  `<link rel="manifest" href="/manifest.webmanifest"><script type="module" src="/assets/${version}.js"></script>` +
  `<script nomodule src="/assets/${version}-legacy.js"></script>`
let worker: (type: string, event?: object) => Promise<Response | undefined>

const addressOf = (request: Request | string) =>
  new URL(typeof request === 'string' ? request : request.url, ORIGIN).href

const reach = vi.fn(async (request: Request | string, options?: RequestInit) => {
  const address = addressOf(request)
  const path = address.slice(ORIGIN.length)
  const text = (options?.cache === 'reload' ? undefined : kept[path]) ?? site[path]
  if (text === undefined) throw new TypeError('Failed to fetch')
  const type = text.startsWith('<') ? 'text/html' : 'text/javascript'
  const facts = { status: text === MISSING ? 404 : status, headers: { 'Content-Type': type } }
  return Object.defineProperty(new Response(text, facts), 'url', { value: address })
})

function startWorker(search = '') {
  const stored = new Map<string, Response>()
  const match = async (request: Request | string) => stored.get(addressOf(request))?.clone()
  const cache = {
    match,
    put: async (request: Request | string, answer: Response) => void stored.set(addressOf(request), answer),
    keys: async () => [...stored.keys()].map((url) => ({ url })),
    delete: async (request: Request | string) => stored.delete(addressOf(request)),
  }
  const listeners = new Map<string, (event: object) => void>()
  const self = {
    registration: { scope: `${ORIGIN}/` },
    location: { href: `${ORIGIN}/service-worker.js${search}`, search },
    clients: { claim: async () => {} },
    skipWaiting: () => {},
    addEventListener: (type: string, listener: (event: object) => void) => listeners.set(type, listener),
  }
  const caches = { match, open: async () => cache, keys: async () => [], delete: async () => true }
  runInNewContext(script, { self, caches, fetch: reach, URL, Set, Promise, Error })

  worker = async (type, event = {}) => {
    const waits: Array<Promise<unknown>> = []
    let answer: Promise<Response> | undefined
    listeners.get(type)!({
      ...event,
      waitUntil: (work: Promise<unknown>) => waits.push(work),
      respondWith: (given: Promise<Response>) => (answer = given),
    })
    const response = await answer
    await Promise.all(waits)
    return response
  }
}

const open = async (path: string) => {
  const request = { url: ORIGIN + path, method: 'GET', mode: 'navigate' }
  return (await worker('fetch', { request }))?.text()
}

beforeEach(() => {
  reach.mockClear()
  startWorker()
  status = 200
  kept = {}
  site = {
    '/': page('one'),
    '/home': page('one'),
    '/asset-list.json': '["/assets/one.js"]',
    '/assets/one.js': '1',
  }
})

it('starts without a network after one visit', async () => {
  await worker('activate')
  expect(reach).not.toHaveBeenCalled()
  await worker('message')
  site = {}
  expect(await open('/home')).toBe(page('one'))
})

it('is neither replaced nor kept away by a server in maintenance', async () => {
  await worker('message')
  site['/home'] = '<h1>Back at noon</h1>'
  expect(await open('/home')).toBe('<h1>Back at noon</h1>')
  status = 503
  expect(await open('/home')).toBe(page('one'))
  site = {}
  expect(await open('/home')).toBe(page('one'))
})

const load = async (path: string) => {
  const request = { url: ORIGIN + path, method: 'GET', mode: 'no-cors' }
  return (await worker('fetch', { request }))?.text()
}

it('keeps a script when the server answers its address with the page', async () => {
  await worker('message')
  site['/assets/one.js'] = page('one')
  await load('/assets/one.js')
  expect(await load('/assets/one.js')).toBe('1')
  startWorker()
  await worker('message')
  site = {}
  await expect(open('/home')).rejects.toThrow()
})

it.each([page('one'), MISSING])('takes no page for a script, also where one is kept: %s', async (gone) => {
  site['/assets/two.js'] = gone
  await expect(load('/assets/two.js')).rejects.toThrow()
  kept = { '/assets/one.js': gone }
  expect(await load('/assets/one.js')).toBe('1')
  startWorker()
  await worker('message')
  site = {}
  expect(await open('/home')).toBe(page('one'))
})

it('leaves the files of the server alone', async () => {
  site['/api/evidence/7.png'] = 'a picture'
  expect(await load('/api/evidence/7.png')).toBeUndefined()
  expect(await load('/assets/one.js')).toBe('1')
})

it('keeps the fallback bundle where the page runs it', async () => {
  startWorker('?fallback')
  Object.assign(site, {
    '/asset-list-fallback.json': '["/assets/one-legacy.js"]',
    '/assets/one-legacy.js': '0',
  })
  await worker('message')
  site = {}
  expect(await open('/home')).toBe(page('one'))
  expect(await load('/assets/one-legacy.js')).toBe('0')
  await expect(load('/assets/one.js')).rejects.toThrow()
})

it.each([
  ['its list', { '/asset-list.json': '["/assets/one.js"]', '/assets/two.js': '2' }],
  ['its scripts', { '/asset-list.json': '["/assets/two.js"]' }],
])('starts the version before while a new one is without %s', async (_missing, files) => {
  await worker('message')
  site = { '/home': page('two'), ...files }
  expect(await open('/home')).toBe(page('two'))
  await load('/assets/two.js').catch(() => {})
  await open('/home')
  site = {}
  expect(await open('/home')).toBe(page('one'))
})

it('keeps the files of its page while newer versions come without theirs', async () => {
  await worker('message')
  for (const version of ['two', 'three']) {
    Object.assign(site, {
      '/asset-list.json': `["/assets/${version}.js"]`,
      [`/assets/${version}.js`]: version,
    })
    await open('/home')
  }
  site = {}
  expect(await open('/home')).toBe(page('one'))
  expect(await load('/assets/one.js')).toBe('1')
})
