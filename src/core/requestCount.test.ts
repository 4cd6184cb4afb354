import { expect, it, vi } from 'vitest'
import { foregroundRequestCount, installRequestCounter } from './requestCount'

it('counts what a user waits for while it is in flight, once, and also when it fails', async () => {
  const settle: Array<(failed: boolean) => void> = []
  vi.stubGlobal(
    'fetch',
    vi.fn(
      () =>
        new Promise((resolve, reject) => {
          settle.push((failed) => (failed ? reject(new Error('gone')) : resolve(new Response())))
        }),
    ),
  )
  installRequestCounter()
  installRequestCounter()

  const base = 'https://records.example/api'
  const sent = [
    fetch(`${base}/users`),
    fetch(new Request(`${base}/alerts`)),
    fetch(`${base}/secondary-screenings/4/sync`, { method: 'POST' }),
    fetch(`${base}/primary-records?per_page=100`),
    fetch(`${base}/users`, { method: 'options' }),
  ]
  expect(foregroundRequestCount.value).toBe(2)
  settle.forEach((end, at) => end(at === 0))
  await Promise.allSettled(sent)
  expect(foregroundRequestCount.value).toBe(0)
})
