// @vitest-environment happy-dom
import { createApp } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { eventsQuery } from './checklist'
import { createEventLog } from './eventLog'
import { readHealth } from './healthProbe'

const HEALTH = {
  status: 'ok',
  checks: { db: { ok: true, active_apps: 1 }, bundles: { active: 2 }, disk: { pct_used: 41 } },
}
const answer = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })
const answers = (address: string) =>
  address.endsWith('/admin/apps') ? answer({ reason: 'missing_bearer' }, 401) : answer(HEALTH)

let close = () => {}

/** The panel on a fresh page, in a browser or on a phone whose updater answers as told. */
async function openPanel(
  platform: string,
  getLatest = async (): Promise<unknown> => ({ kind: 'up_to_date' }),
) {
  // The modules are loaded anew for each panel, so that they see the stubbed server address and
  // start without the state of an earlier test. Whatever is imported below must come after this
  // line, or the platform would be replaced in a different copy from the one the panel uses.
  vi.resetModules()
  vi.stubEnv('VITE_UPDATE_SERVER', 'https://updates.example')
  const { replacePlatform, replaceService } = await import('@/plugins/platform')
  replacePlatform(() => platform)
  const CapacitorUpdater = {
    getLatest,
    current: async () => ({}),
    list: async () => ({}),
    addListener: async () => {},
  }
  replaceService('updater', async () => ({ CapacitorUpdater }) as never)
  const { useUpdatePanel } = await import('./useUpdatePanel')
  // Mounting runs setup synchronously, so the panel is assigned by the time app.mount returns. The
  // composable has to be called there because it registers mount and unmount hooks.
  let panel!: ReturnType<typeof useUpdatePanel>
  const app = createApp({
    render: () => null,
    setup: () => void (panel = useUpdatePanel()),
  })
  app.mount(document.createElement('div'))
  close = () => app.unmount()
  return panel
}

beforeEach(() => {
  localStorage.clear()
  // Pauses, countdowns and the clearing of feedback stand still until a test moves the clock
  // itself.
  vi.useFakeTimers()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.stubGlobal('fetch', async (address: string) => answers(address))
})
afterEach(() => {
  close()
  vi.useRealTimers()
})

it('leaves a server alone for a minute after four checks without an answer', async () => {
  const getLatest = vi.fn(() => Promise.reject(new Error('socket closed')))
  const panel = await openPanel('android', getLatest)
  // Each of the first four polls calls the updater once and counts one failure. The fifth finds
  // the circuit open and returns before it asks, hence four calls for five polls.
  for (let check = 0; check < 5; check += 1) await panel.forcePoll()
  expect(getLatest).toHaveBeenCalledTimes(4)
  expect(panel.circuit.state).toMatchObject({ open: true, failures: 4, secondsLeft: 60 })

  await vi.advanceTimersByTimeAsync(60_000)
  expect(panel.circuit.state).toMatchObject({ open: false, failures: 0 })
  expect(panel.log.entries.value.at(-1)!.msg).toBe('Circuit reset manually')
})

it('takes any answer of the server for a good check, a refusal too', async () => {
  const panel = await openPanel('android', async () => ({ kind: 'blocked', message: 'Paused' }))
  // One failure is counted beforehand, so that the zero below can only come from the successful
  // poll.
  panel.circuit.fail()
  await panel.forcePoll()
  expect(panel.circuit.state.failures).toBe(0)
  expect(panel.feedback.value).toBe('✓ Server: blocked — version unknown')
})

it('tests what can be tested in a browser', async () => {
  const panel = await openPanel('web')
  await panel.runSuite()
  // Reducing the rows to id and status in one object makes the comparison exact: a test that is
  // added, dropped or renamed fails here too.
  expect(Object.fromEntries(panel.tests.value.map(({ id, status }) => [id, status]))).toEqual({
    net: 'pass',
    health: 'pass',
    auth: 'pass',
    native: 'fail',
    plugin: 'pass',
    bundle: 'pass',
    poll: 'pass',
    web: 'pass',
    persist: 'fail',
    circuit: 'pass',
  })
})

it('asks nobody where there is no update server', async () => {
  vi.resetModules()
  vi.stubEnv('VITE_UPDATE_SERVER', '')
  // This replaces the fetch set up before each test, so that a single request to anyone would be
  // noticed.
  const fetching = vi.fn()
  vi.stubGlobal('fetch', fetching)
  const { probeServer } = await import('./healthProbe')
  expect(await probeServer(createEventLog())).toMatchObject({
    ok: false,
    error: expect.stringMatching(/no update server/),
  })
  expect(fetching).not.toHaveBeenCalled()
})

// A missing disk is listed but leaves the shape acceptable, whereas missing bundles do not.
// Without any checks, all three names are listed.
it.each([
  [{ db: { ok: true }, bundles: { active: 2 } }, true, ['disk']],
  [{ db: { ok: true }, disk: { pct_used: 4 } }, false, ['bundles']],
  [undefined, false, ['db', 'bundles', 'disk']],
])('reads the health %o', (checks, shapeOk, missingFields) => {
  expect(readHealth({ status: 'ok', checks })).toMatchObject({ shapeOk, missingFields })
})

it('lists the first folder that the updater has filled', async () => {
  const panel = await openPanel('android')
  const { replaceService } = await import('@/plugins/platform')
  // Twelve files are two more than the audit lists: ten rows show 2048 bytes as 2.0 KB, and the
  // last row sums up the other two.
  const files = Array.from({ length: 12 }, (_, at) => ({ name: `b${at}`, size: 2048 }))
  // Only one path exists here. The error for the others has to end up as a "not found" row and
  // must not stop the audit from reaching the filled folder.
  const stat = async ({ path }: { path: string }) => {
    if (path !== 'versions') throw new Error('File does not exist')
    return { type: 'directory' }
  }
  replaceService(
    'filesystem',
    async () => ({ Filesystem: { stat, readdir: async () => ({ files }) }, Directory: {} }) as never,
  )
  await panel.runAudit()
  const rows = panel.audit.value!.map(({ label, value }) => `${label}: ${value}`)
  expect(rows).toContain('Cache/capgo_downloads: — not found')
  expect(rows).toContain('Data/versions — entry count: 12')
  expect(rows.filter((row) => row.includes('2.0 KB'))).toHaveLength(10)
  expect(rows).toContain('  …and 2 more: ')
})

it('keeps a device id within the quotes of the query', () => {
  // The quote in the id is doubled, so x' becomes x'' and the rest of the text stays inside the
  // same SQL literal.
  expect(eventsQuery("x'; DROP TABLE events; --")).toContain("'x''; DROP TABLE events; --'")
})
