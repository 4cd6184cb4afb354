import { createServer, type Server } from 'node:http'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { addressOf, isTurnedAway, listedIn, refusal, requestJson } from './http'

let server: Server
let base: string

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === '/stalls') {
      response.writeHead(200, { 'Content-Type': 'application/json' })
      response.write('{"success":')
      return
    }
    const answers: Record<string, [number, string]> = {
      '/void': [204, ''],
      '/done': [200, '{"success":true,"data":{"id":7}}'],
      '/refused': [200, '{"success":false,"message":"Closed"}'],
      '/portal': [200, '<html>Welcome to Airport Wi-Fi</html>'],
      '/list': [200, '[1]'],
      '/alerts': [200, '{"success":true,"data":{"items":[null,{"id":1,"tags":[{"id":2},null]}],"pages":3}}'],
      '/provinces': [200, '{"success":true,"data":[{"id":1},null]}'],
      '/nothing': [200, '{"success":true,"data":{"items":[]}}'],
      '/no-list': [200, '{"success":true,"data":{"items":null}}'],
      '/no-data': [200, '{"success":true,"data":null}'],
      '/only-holes': [200, '{"success":true,"data":{"items":[null,null],"total":2}}'],
      '/in-trouble': [503, '{"data":{"items":[]}}'],
      '/refused-list': [200, '{"success":false,"data":[]}'],
    }
    const [path = '', reader] = request.url?.split('?') ?? []
    const [status, body] =
      reader && path !== '/done' ? [401, '{"success":false}'] : (answers[path] ?? [500, ''])
    response.writeHead(status).end(body)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const address = server.address()
  base = `http://127.0.0.1:${typeof address === 'object' ? address?.port : 0}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

it.each([
  ['/done', null],
  ['/refused', 'Closed'],
  ['/portal', 'Unreadable answer (HTTP 200)'],
  ['/list', 'Unreadable answer (HTTP 200)'],
  ['/broken', 'Unreadable answer (HTTP 500)'],
])('judges the answer of %s', async (path, reason) => {
  expect(refusal(await requestJson(base + path))).toBe(reason)
})

it('takes a write that was answered without a word for done, and no question', async () => {
  expect(refusal(await requestJson(`${base}/void`, { method: 'PATCH', body: {} }))).toBe(null)
  expect(refusal(await requestJson(`${base}/void`))).toBe('Unreadable answer (HTTP 204)')
})

it.each<[string, object | null]>([
  ['/alerts', { items: [{ id: 1, tags: [{ id: 2 }] }], pages: 3 }],
  ['/provinces', { items: [{ id: 1 }] }],
  ['/nothing', { items: [] }],
  ['/no-list', null],
  ['/no-data', null],
  ['/only-holes', null],
  ['/in-trouble', null],
  ['/refused-list', null],
  ['/portal', null],
])('reads what %s lists: sound rows count, and without a list nobody knows', async (path, listed) => {
  expect(listedIn(await requestJson(base + path))).toEqual(listed)
})

it('counts a body that never ends as a time-out', async () => {
  const result = await requestJson(`${base}/stalls`, { timeoutMs: 60 })
  expect(result).toMatchObject({ ok: false, failure: 'timeout', body: null })
})

it('reports an unreachable server without throwing', async () => {
  expect(await requestJson('http://127.0.0.1:1/x')).toMatchObject({ status: 0, failure: 'network' })
})

it('encodes query values and leaves empty ones out', () => {
  expect(addressOf('http://h/a', { search: 'a&b=c', page: 0, none: null, blank: '' })).toBe(
    'http://h/a?search=a%26b%3Dc&page=0',
  )
})

it("takes a user's account for switched off only when nothing that he asks is answered", async () => {
  const ask = async (path: string) => {
    await requestJson(base + path, { query: { user_id: 6 } })
    return isTurnedAway(6)
  }
  const asked = ['/unknown/1', '/unknown/2', '/done', '/unknown/3', '/alerts', '/done']
  const seen = []
  for (const path of asked) seen.push(await ask(path))
  expect(seen).toEqual([false, false, false, false, true, false])
})
