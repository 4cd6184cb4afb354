import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createDirectoryList } from './directoryList'
import { formatDirectoryPhone } from './directoryWords'

interface Asked {
  query: Record<string, string>
  answer: (status: number, from?: number, total?: number) => Promise<void>
}
let asked: Asked[]
const notices: string[] = []
let list: ReturnType<typeof createDirectoryList>

const people = (from: number) => Array.from({ length: 30 }, (_, at) => ({ id: from + at }))
const listedIds = () => list.state.entries.map(({ id }) => id)

beforeEach(() => {
  vi.useFakeTimers()
  asked = []
  notices.length = 0
  // Answers reach even a request that was given up, as they do when both happen at once.
  vi.stubGlobal('fetch', (address: string) => {
    let resolve: (answer: Response) => void
    const promise = new Promise<Response>((resolved) => (resolve = resolved))
    asked.push({
      query: Object.fromEntries(new URL(address, 'http://x').searchParams),
      answer: async (status, from = 1, total = 90) => {
        resolve(Response.json({ success: status < 300, data: { items: people(from), total } }, { status }))
        await vi.advanceTimersByTimeAsync(0)
      },
    })
    return promise
  })
  list = createDirectoryList((text) => void notices.push(text))
})
afterEach(() => {
  list.stop()
  vi.useRealTimers()
})

it('asks once for what was typed quickly, and a late answer changes nothing', async () => {
  void list.reload()
  for (const text of [' a', ' ad', ' ada ']) list.search(text)
  await vi.advanceTimersByTimeAsync(280)
  expect(asked.map(({ query }) => query.search)).toEqual([undefined, 'ada'])

  await asked[0]!.answer(200, 1)
  expect(list.state).toMatchObject({ entries: [], isLoading: true })
  await asked[1]!.answer(200, 500)
  expect(listedIds()[0]).toBe(500)
  expect(list.state.isLoading).toBe(false)
})

it('keeps the colleagues that it listed when the same question fails, and says so', async () => {
  void list.reload()
  await asked[0]!.answer(200, 1)
  void list.reload()
  await asked[1]!.answer(503)
  expect([listedIds().length, list.state.hasFailed]).toEqual([30, true])
  void list.reload()
  await asked[2]!.answer(200, 5)
  expect([listedIds()[0], list.state.hasFailed]).toEqual([5, false])
})

it('leaves nobody out after a failed page, lists nobody twice, and stays with one search', async () => {
  void list.reload()
  await asked[0]!.answer(200, 1)
  void list.loadMore()
  await asked[1]!.answer(503)
  expect(notices).toEqual(['Could not load directory: HTTP 503'])
  expect(listedIds()).toHaveLength(30)

  list.search('marlow')
  void list.loadMore()
  expect(asked[2]!.query).toMatchObject({ page: '2' })
  expect(asked[2]!.query).not.toHaveProperty('search')
  await asked[2]!.answer(200, 30, 60)
  expect(listedIds()).toEqual(Array.from({ length: 59 }, (_, at) => at + 1))
  expect(list.state.hasMore).toBe(false)
})

it.each([
  ['+990 70-123 4567', '+990 70 123 4567'],
  ['+99070123456', '+99070123456'],
  ['0044 (20) 7946', '0044207946'],
  ['none', ''],
])('shows the phone %s as "%s"', (typed, shown) => {
  expect(formatDirectoryPhone(typed)).toBe(shown)
})
