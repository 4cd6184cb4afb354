import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { openCase, updateCase } from '@server/domain/cases'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening } from '@/records/primaryScreening'
import { storeScreening } from '@server/domain/screenings'
import { createReferralQueue } from '@/frames/referrals/referralQueue'
import { createReferralActions } from '@/screens/referrals/queue/referralActions'
import { createCaseForm } from '@/screens/secondary/form/createCaseForm'

/* How long an officer waits for a traveller whom another phone referred, from his tap in the queue to the open form. */

const dataDir = mkdtempSync(join(tmpdir(), 'open-'))
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  const officer = JSON.stringify(findAccount(server.database, 'poe_secondary')!)
  vi.stubGlobal('sessionStorage', { getItem: () => officer })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  for (const level of ['log', 'warn', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  server.controls!.reset()
})

/** Counts how often somebody had to wait for the server: what is asked at once is waited for once. */
function countWaits() {
  const ask = globalThis.fetch
  let open = 0
  const waits: string[][] = []
  vi.stubGlobal('fetch', async (address: string, request: RequestInit) => {
    if (!open) waits.push([])
    open += 1
    waits.at(-1)!.push(`${request.method} ${new URL(address).pathname}`)
    return ask(address, request).finally(() => (open -= 1))
  })
  return { waits, stop: () => vi.stubGlobal('fetch', ask) }
}

/** A traveller of another phone, whose queue row is tapped. */
async function openTapped(name: string, hasCase: boolean) {
  const values = {
    direction: 'ENTRY',
    gender: 'FEMALE',
    temperature: '',
    symptomsPresent: true,
    signs: [],
    name,
  } as const
  const screening = buildScreening(findAccount(server.database, 'poe_primary')!, values)
  const { referral } = storeScreening(server.database, buildPrimaryScreeningPayload(screening))
  if (hasCase) {
    const opened = openCase(server.database, {
      client_uuid: crypto.randomUUID(),
      notification_id: referral!.id,
    })!
    const symptoms = [{ symptom_code: 'bleeding', is_present: 1 }]
    updateCase(server.database, opened, { case_status: 'IN_PROGRESS', symptoms })
  }
  const queue = createReferralQueue(() => true)
  await queue.loadReferralQueue()
  queue.stop()
  const form = createCaseForm({ tell: () => {}, leaveFor: () => {} })
  let opened: Promise<void> | undefined
  const { openReferralCase } = createReferralActions(queue, {
    isOnline: () => true,
    tell: () => {},
    openPage: (path) => (opened = form._doInitPage(path.split('/').at(-1)!, 'tapped')),
  })
  const row = queue.state.rows.find(({ traveler_full_name }) => traveler_full_name === name)!
  return {
    form,
    async open() {
      const { waits, stop } = countWaits()
      await openReferralCase(row)
      await opened
      const counted = [...waits]
      stop()
      // Its upload is nothing that the officer waits for.
      await vi.waitFor(() => expect(form.state.caseSyncState.running).toBe(false), 10_000)
      return counted
    },
  }
}

it.each([
  ['nobody has examined yet', false],
  ['a colleague has begun to examine', true],
])('a traveller whom %s is open after one answer of the server', async (_who, hasCase) => {
  server.controls!.disturb({ path: '/', method: 'GET', delayMs: 100, times: 99 })
  const { form, open } = await openTapped(`Ada ${hasCase}`, hasCase)
  expect(await open()).toHaveLength(1)
  expect(form.state.symptoms.bleeding?.is_present).toBe(hasCase ? 1 : null)
})

it("asks again for a colleague's findings where the first answer fails", async () => {
  const { form, open } = await openTapped('Bela', true)
  server.controls!.disturb({ path: '/by-notification', status: 503 })
  await open()
  expect(form.state.symptoms.bleeding).toMatchObject({ is_present: 1 })
})
