import { expect, it, vi } from 'vitest'
import { syncEngineState } from '@/sync/engine'
import { countWaitingWork } from '@/sync/waitingWork'
import { pendingTotal, refreshSyncIndicator, syncText } from './syncIndicator'

vi.mock('@/sync/engine', () => ({ syncEngineState: vi.fn() }))
vi.mock('@/sync/waitingWork', async (original) => ({
  ...(await original<typeof import('@/sync/waitingWork')>()),
  countWaitingWork: vi.fn(),
}))

const engine = (state: object) => vi.mocked(syncEngineState).mockReturnValue(state as never)
const waiting = (...stores: object[]) => vi.mocked(countWaitingWork).mockResolvedValue(stores as never)

it('counts without a network too: the next traveller waits as the first one does', async () => {
  engine({ online: false })
  waiting({ pending: 3, stuck4xx: 0 }, { pending: 2, stuck4xx: 1 })
  await refreshSyncIndicator()
  expect([pendingTotal.value, syncText.value]).toEqual([5, 'Offline — auto-sync paused'])
  waiting({ pending: 6, stuck4xx: 0 })
  await refreshSyncIndicator()
  expect(pendingTotal.value).toBe(6)

  engine({ online: true, flushing: false })
  waiting({ pending: 4, stuck4xx: 1 })
  await refreshSyncIndicator()
  expect(syncText.value).toBe('4 pending (1 stuck)')
})
