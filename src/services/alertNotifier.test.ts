// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import type { LocalNotificationSchema } from '@capacitor/local-notifications'

const UUID = '0b7e1c5e-6a54-4a53-9d3f-1f0f6a4f5b11'
const OTHER_UUID = '5d2f7a10-93a1-4d0b-8a37-b7f6d0c1e922'

/**
 * Collects what the notifier hands to the fake plugin, across all calls since the last `load`.
 */
let shown: LocalNotificationSchema[]
/**
 * The notifier's own listener, caught by the fake plugin so that a test can play a tap.
 */
let tap: (event: object) => void

/**
 * Gives each test a fresh notifier on a pretended Android device. The modules are reset first,
 * because the notifier remembers in a module variable that it is installed. The platform module is
 * imported after that reset, so that the notifier gets the same copy with the replacements in it.
 */
async function load() {
  vi.resetModules()
  shown = []
  const { replacePlatform, replaceService } = await import('@/plugins/platform')
  replacePlatform(() => 'android')
  const service = {
    checkPermissions: async () => ({ display: 'granted' }),
    requestPermissions: async () => ({ display: 'granted' }),
    createChannel: async () => {},
    // Records the notices instead of showing them; the time of a planned one stays readable in
    // `schedule.at`.
    schedule: async ({ notifications }: { notifications: LocalNotificationSchema[] }) =>
      void shown.push(...notifications),
    // Keeps the listener for taps only and lets any other event's listener go.
    addListener: async (name: string, listener: typeof tap) => {
      if (name === 'localNotificationActionPerformed') tap = listener
    },
  }
  replaceService('localNotifications', async () => ({ LocalNotifications: service as never }))
  return import('./alertNotifier')
}

beforeEach(() => localStorage.clear())

// Goes through the title, body and route of several kinds of notice. The cases differ mainly in
// which ids are given, since these decide whether a tap opens one record or only a list.
it('names the event, the record and the screen to open', async () => {
  const notifier = await load()
  const alert = { id: '42', alert_title: 'Suspected cholera', alert_code: 'AWD_01' }
  await notifier.notifyClosed(alert, { close_category: 'TRANSFERRED_OUT_OF_COUNTRY' })
  await notifier.notifyEscalated(alert)
  // The reason of 100 characters must come out as 80. Without a title the code stands in for it,
  // and so appears twice.
  await notifier.notifyReopened({ id: 42, client_uuid: UUID, alert_code: 'AWD_01' }, 'x'.repeat(100))
  // The server's number 7 cannot open the case in the register, so the `client_uuid` has to reach
  // the route.
  await notifier.notifyHighRiskScreening({
    secondary_screening_id: 7,
    client_uuid: UUID,
    risk_level: 'critical',
    suspected_disease: 'Cholera',
  })
  // Here the id is itself the UUID, and it must serve for the route without a separate
  // `client_uuid`.
  await notifier.notifyHighRiskScreening({ secondary_screening_id: UUID, risk_level: 'HIGH' })
  // A number alone leads to the register without `?open=`.
  await notifier.notifyOverrideApplied({ secondary_screening_id: 7, by_user: 'Samuel Okart' })
  await notifier.notifyReferralReceived({ notification_id: UUID, urgency: 'HIGH', poe_label: 'QL-01' })
  // An id that is no number, with no `client_uuid` beside it, gives no war room address, so the
  // route falls back to the list of alerts.
  await notifier.notifyAlert({ id: UUID, alert_code: 'AWD_01', risk_level: 'high' })
  const seen = shown.map(({ title, body, extra }) => [title, body, extra.route])
  const warRoom = '/alerts/42/war-room'
  const register = '/secondary-screening/records'
  expect(seen).toEqual([
    ['🔒 Alert closed', 'Suspected cholera · AWD_01 · TRANSFERRED OUT OF COUNTRY', warRoom],
    ['⤴️ Alert escalated → HIGHER', 'Suspected cholera · AWD_01', warRoom],
    ['↩️ Alert reopened', `AWD_01 · AWD_01 · ${'x'.repeat(80)}`, `${warRoom}?alert=${UUID}`],
    ['🔴 CRITICAL risk screening', 'Traveller flagged · suspected Cholera', `${register}?open=${UUID}`],
    ['🟠 HIGH risk screening', 'Traveller flagged', `${register}?open=${UUID}`],
    ['⚖️ Officer override applied', 'Disease declared · Samuel Okart', register],
    ['🟠 New referral received', 'Traveller · QL-01', '/NotificationsCenter'],
    ['🟠 HIGH-risk alert', 'AWD_01 · AWD_01', '/alerts'],
  ])
  expect(shown.every(({ extra }) => extra.ns === 'tavrin-alerts' && extra.kind)).toBe(true)
})

// Each call lacks something that its notice needs: an alert, its id, a grave enough level, a due
// time or a count above 0. All must resolve to false and schedule nothing.
it('stays silent about what is not known or not grave', async () => {
  const notifier = await load()
  const results = await Promise.all([
    notifier.notifyAcknowledged(undefined, 3),
    notifier.notifyClosed({ alert_title: 'No id' }),
    notifier.notifyHighRiskScreening({ secondary_screening_id: 7, risk_level: 'MEDIUM' }),
    notifier.scheduleFollowup({ followup_id: 7, due_at: '' }),
    notifier.notifySyncFailure({ count: 0 }),
  ])
  expect([results.some(Boolean), shown]).toEqual([false, []])
})

it('replaces a notice only by one about the same record', async () => {
  const notifier = await load()
  const idAfter = async (raise: () => Promise<boolean>) => {
    await raise()
    return shown.at(-1)!.id
  }
  const raised = (id: number | string) => idAfter(() => notifier.notifyAlert({ id }))
  // 2,500,042 leaves 500,042 after division by a million, and the base of 100,000 is added to
  // that.
  expect(await raised(2_500_042)).toBe(600_042)
  expect(await raised(UUID)).toBe(await raised(UUID))
  expect(await raised(UUID)).not.toBe(await raised(OTHER_UUID))
  const acknowledged = (id: number) => idAfter(() => notifier.notifyAcknowledged({ id }))
  // An acknowledgement has no salt, so a repeated one keeps its id and replaces the first.
  expect(await acknowledged(5)).toBe(await acknowledged(5))
  const commented = () => idAfter(() => notifier.notifyComment({ id: 5 }, { snippet: 'Seen' }))
  const first = await commented()
  // The id of a comment takes its salt from the clock in milliseconds, so the clock has to move on
  // before the second one.
  await new Promise((resolve) => setTimeout(resolve, 3))
  expect(await commented()).not.toBe(first)
})

it('reminds of a follow-up at its time, read as UTC', async () => {
  const notifier = await load()
  const due = new Date(Date.now() + 3_600_000)
  // Cuts the ISO text to the form '2030-01-31 08:00:00', with neither zone nor milliseconds.
  const due_at = due.toISOString().slice(0, 19).replace('T', ' ')
  await notifier.scheduleFollowup({ followup_id: 9, alert_id: 42, due_at })
  expect(shown).toMatchObject([
    { id: 300_009, title: 'Follow-up due', extra: { route: '/alerts/42/war-room' } },
  ])
  // The text carries whole seconds only, so the expected time is rounded down to the second as
  // well.
  expect(shown[0]!.schedule!.at!.getTime()).toBe(Math.floor(due.getTime() / 1000) * 1000)
})

it('opens the screen of its own notices at a tap, once however often it is installed', async () => {
  const notifier = await load()
  const links: unknown[] = []
  const note = (event: Event) => links.push((event as CustomEvent).detail.route)
  window.addEventListener('app:deep-link', note)
  // Both calls start before either has finished, so the second one has to see the mark that the
  // first set.
  await Promise.all([notifier.install(), notifier.install()])
  tap({ notification: { extra: { ns: 'tavrin-alerts', kind: 'ALERT', route: ' /alerts ' } } })
  // Without a route the tap opens '/'. The next two taps, from another namespace and without a
  // notification, must open nothing.
  tap({ notification: { extra: { ns: 'tavrin-alerts' } } })
  tap({ notification: { extra: { ns: 'weather', route: '/rain' } } })
  tap({ id: 1 })
  window.removeEventListener('app:deep-link', note)
  expect(links).toEqual(['/alerts', '/'])
})
