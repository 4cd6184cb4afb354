import { expect, it, vi } from 'vitest'
import type { Listed } from '@/core/http'
import { createRegisterList } from './registerList'

it('calls the server silent only once it has not answered', async () => {
  const row = { client_uuid: 'a' }
  let answer: (listed: Listed<object> | null) => void = () => {}
  const fetchPage = vi.fn(() => new Promise<Listed<object> | null>((resolve) => (answer = resolve)))
  const { state, reload } = createRegisterList(
    {
      source: { logName: '[TEST]', fetchPage, storeItems: async () => {} },
      find: async () => ({ rows: [row], matching: { all: 1, unheard: 0 } }),
      readDamaged: async () => [],
    },
    {},
  )
  const first = reload()
  await vi.waitFor(() => expect(fetchPage).toHaveBeenCalledTimes(1))
  expect(state).toMatchObject({ rows: [row], isAnswered: null })
  answer(null)
  await first
  expect(state.isAnswered).toBe(false)
})
