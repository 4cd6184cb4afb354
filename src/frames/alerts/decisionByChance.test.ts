import { expect, it, onTestFinished, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { prepareDemoCase } from '@server/demoCase'
import { storeAlert } from '@server/domain/alerts'
import { listedIn } from '@/core/http'
import { newUuid } from '@/core/ids'
import type { AlertView } from '@/db/alertTypes'
import type { CaseFile } from '@/records/caseFile'
import { beginDay, createPhone } from '@/testing/badDays'
import { seeds } from '@/testing/byChance'
import { atStandstill, passTime } from '@/testing/ownTime'
import type { AlertLifecycle } from './alertLifecycle'
import type { AlertWriteResult } from './alertWrite'

/*
 * An officer decides about an alert, and a colleague is quicker. Chance picks what each of them does, where the officer
 * saw the alert, and how his network is. Where the colleague's decision stands against his, it holds, and he hears of
 * it. Otherwise his own is carried out, once, and nobody tells him that it was not.
 */

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.mock('@/ui/toast', () => ({ tavrinToast: async () => {} }))

const load = async () => ({
  ...(await import('./openAlert')),
  ...(await import('@/sync/alerts/alertOutbox')),
  ...(await import('@/sync/alerts/alertQueue')),
  ...(await import('@/sync/alerts/alertRequest')),
})

const CLOSE = ['PATCH', 'close', { close_category: 'FALSE_POSITIVE' }] as const
const COLLEAGUE = {
  nothing: [],
  escalation: [['POST', 'escalate', { to_level: 'PHEOC' }]],
  PHEIC: [['POST', 'pheic-declare', {}]],
  closing: [CLOSE],
  reopening: [CLOSE, ['POST', 'reopen', {}]],
  reassignment: [['POST', 'reassign', { owner_user_id: 2 }]],
} as const

interface Decision {
  act: (alert: AlertLifecycle, file: CaseFile | null) => Promise<AlertWriteResult>
  /** What of his colleague's stands against it. */
  against: (keyof typeof COLLEAGUE)[]
}
const OFFICER: Record<string, Decision> = {
  closing: {
    act: (alert) => alert.close({ close_category: 'RESOLVED' }),
    against: ['escalation', 'PHEIC', 'closing', 'reopening'],
  },
  escalation: {
    act: (alert, file) => alert.escalate({ to_level: 'NATIONAL', reason: 'Cluster' }, { file }),
    against: ['escalation', 'closing'],
  },
  'escalation to the level that it has': {
    act: (alert, file) => alert.escalate({ to_level: 'DISTRICT', reason: 'Three more cases' }, { file }),
    against: ['escalation', 'PHEIC', 'closing'],
  },
  reassignment: {
    act: (alert, file) => alert.reassign({ owner_user_id: 3 }, { file }),
    against: ['reassignment', 'closing'],
  },
}

it.each(seeds(4))(
  'carries a decision out, or leaves a quicker one standing and says so (seed %i)',
  async (seed) => {
    const { chance, server, end } = await beginDay(seed, '2026-03-02T08:00:00Z')
    onTestFinished(end)
    prepareDemoCase(server.database)
    const pick = <T>(values: readonly T[]): T => values[Math.floor(chance() * values.length)]!
    const officer = findAccount(server.database, 'pheoc_officer')!
    const colleague = findAccount(server.database, 'national_admin')!
    const answer = (request: Request) => atStandstill(async () => server.answer(request))

    let carriedOut = 0
    let isLost = false
    async function serve(request: Request): Promise<Response> {
      const answered = await answer(request)
      if (request.method === 'GET') return answered
      if (answered.ok) carriedOut += 1
      if (!isLost) return answered
      isLost = false
      throw new TypeError('The network is gone')
    }
    const { network, openPage } = createPhone({ chance, isOver: () => true, serve })

    async function decide(page: Awaited<ReturnType<typeof load>>): Promise<void> {
      const { id } = storeAlert(server.database, {
        client_uuid: newUuid(),
        secondary_screening_id: 1,
        routed_to_level: 'DISTRICT',
      })!
      const listed = listedIn<AlertView>(await page.alertApiRequest('GET', '/alerts', { uid: officer.id }))
      const alert = page.openAlert(id)
      await alert.loadCaseFile()
      const file = alert.caseFile
      alert.startClosing(pick([undefined, listed?.items.find((each) => each.id === id)]))

      const meanwhile = pick(Object.keys(COLLEAGUE) as (keyof typeof COLLEAGUE)[])
      for (const [method, what, fields] of COLLEAGUE[meanwhile]) {
        const body = JSON.stringify({ ...fields, user_id: colleague.id })
        await answer(new Request(`${server.address}/api/alerts/${id}/${what}`, { method, body }))
      }
      if (chance() < 0.5) await alert.loadCaseFile()

      const decision = pick(Object.keys(OFFICER))
      const { act, against } = OFFICER[decision]!
      carriedOut = 0
      isLost = chance() < 0.3
      network.onLine = chance() < 0.5
      const { ok, alreadyClosed } = await act(alert, file)
      network.onLine = true
      for (let round = 0; round < 2; round += 1) await page.flushAlertOutbox()

      const isTold = !ok || alreadyClosed || page.refusedWrites.value.some(({ alert_id }) => alert_id === id)
      const isAgainst = against.includes(meanwhile)
      expect([carriedOut, isTold], `${decision}, after his colleague's ${meanwhile}`).toEqual(
        isAgainst ? [0, true] : [1, false],
      )
    }

    async function play(): Promise<void> {
      const page = await openPage(officer, load)
      await page.whileOpen(async () => {
        for (let count = 0; count < 40; count += 1) await decide(page)
      })
    }
    await passTime(play())
  },
  60_000,
)
