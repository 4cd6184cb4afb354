// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Channel, LocalNotificationSchema } from '@capacitor/local-notifications'

type Listener = (event: object) => void

/**
 * Tests steer this fake through its fields: isBroken makes channel creation and scheduling throw,
 * display is the permission answer, and waiting holds the pending reminders. The methods read them
 * through `this`, so a change takes effect at the next call.
 */
function fakeService() {
  const listeners = new Map<string, Listener>()
  return {
    handed: [] as LocalNotificationSchema[],
    emit: (name: string, event: object) => listeners.get(name)?.(event),
    isBroken: false,
    display: 'granted',
    answerMs: 0,
    async checkPermissions() {
      return { display: this.display }
    },
    async requestPermissions() {
      // The delay plays the part of a person answering the prompt; zero is a phone that refuses
      // without asking.
      await new Promise((resolve) => setTimeout(resolve, this.answerMs))
      return { display: this.display }
    },
    channels: new Map<string, Partial<Channel>>(),
    waiting: [] as object[],
    async createChannel(channel: Channel) {
      if (this.isBroken) throw new Error('no channel today')
      // As on Android, creating a channel whose id exists does not change its sound, so a
      // different sound takes a new id.
      if (!this.channels.has(channel.id)) this.channels.set(channel.id, channel)
    },
    async deleteChannel({ id }: { id: string }) {
      this.channels.delete(id)
    },
    async getPending() {
      return { notifications: this.waiting }
    },
    async schedule({ notifications }: { notifications: LocalNotificationSchema[] }) {
      if (this.isBroken) throw new Error('busy')
      this.handed.push(...notifications)
    },
    // One listener is kept per event name, so a second registration would replace the first.
    addListener: async (name: string, listener: Listener) => void listeners.set(name, listener),
  }
}
let service: ReturnType<typeof fakeService>

async function load(platform = 'android') {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  replacePlatform(() => platform)
  // The variable is read when the loader runs, and a second load within a test meets the same
  // fake, much as a restarted page meets the same phone.
  replaceService('localNotifications', async () => ({ LocalNotifications: service as never }))
  return import('./localNotifications')
}

/** The page's own facility; keeps what it has shown. */
function stubPageNotices(permission: string) {
  const shown: (EventTarget & { title: string; body: string })[] = []
  // Extending EventTarget lets a test click a notice by dispatching an event at it.
  class PageNotice extends EventTarget {
    static permission = permission
    static requestPermission = async () => permission
    body: string
    constructor(
      public title: string,
      options: { body: string },
    ) {
      super()
      this.body = options.body
      shown.push(this)
    }
  }
  vi.stubGlobal('Notification', PageNotice)
  return shown
}

const becomeVisible = async () => {
  document.dispatchEvent(new Event('visibilitychange'))
  // The retry runs unawaited behind the event, so it gets 20 ms to finish.
  await new Promise((resolve) => setTimeout(resolve, 20))
}

beforeEach(() => {
  localStorage.clear()
  service = fakeService()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  // With no page facility by default, a failed service call cannot be covered up by a notice shown
  // on the page.
  vi.stubGlobal('Notification', undefined)
})
afterEach(() => {
  vi.unstubAllGlobals()
})

it.each([
  [-60_000, false],
  [1_000, false],
  [10_500, true],
])('delivers a notice due in %i ms at its time only when that is well ahead', async (ahead, isTimed) => {
  const { schedule } = await load()
  const at = new Date(Date.now() + ahead)
  expect(await schedule('7', 'T'.repeat(100), 'B'.repeat(300), at, { route: '/alerts' })).toBe(true)
  expect(service.handed).toMatchObject([{ id: 7, extra: { route: '/alerts' } }])
  const [notice] = service.handed
  expect([notice!.title.length, notice!.body.length]).toEqual([80, 240])
  expect(notice!.schedule).toEqual(isTimed ? { at } : undefined)
})

it('is heard, also on a phone that knows the channel without a sound', async () => {
  // The phone starts with an older channel that names a sound, which cannot be altered in place.
  service.channels.set('tavrin-alerts', { sound: 'default' })
  // A reminder still pending keeps the older channel alive next to the new one.
  service.waiting = [{ id: 5 }]
  await (await load()).schedule(1, 'Alert', '')
  const [notice] = service.handed
  // A channel plays the system's sound unless it names a file, and the application has none.
  expect(service.channels.get(notice!.channelId!)).toMatchObject({ importance: 5 })
  expect(service.channels.get(notice!.channelId!)).not.toHaveProperty('sound')
  expect(notice!.sound).toBe('default')
  expect([...service.channels.keys()]).toContain('tavrin-alerts')

  // Its last reminder has been shown.
  service.waiting = []
  // A fresh load goes through the channel setup again; with nothing pending, the older channel is
  // deleted and only the current one remains.
  await (await load()).schedule(2, 'Alert', '')
  expect([...service.channels.keys()]).toEqual([notice!.channelId])
})

it('tries a failed notice again when the page is next seen, until it gets through', async () => {
  service.isBroken = true
  const { schedule } = await load()
  expect(await schedule(1, 'Referral', 'waits')).toBe(false)
  // This retry still fails and must leave the notice queued. The next one delivers it, and the
  // third finds nothing to send, so the id appears once.
  await becomeVisible()
  service.isBroken = false
  await becomeVisible()
  await becomeVisible()
  expect(service.handed.map(({ id }) => id)).toEqual([1])
})

it('does not repeat a failed notice that the page has shown', async () => {
  const shown = stubPageNotices('granted')
  service.isBroken = true
  const { schedule } = await load()
  // Showing it on the page counts as delivery, so the answer is true and nothing may be queued for
  // the service.
  expect(await schedule(1, 'Referral', 'waits')).toBe(true)
  service.isBroken = false
  await becomeVisible()
  expect([shown.length, service.handed.length]).toEqual([1, 0])
})

it('shows an immediate notice in a browser and opens its screen at a click', async () => {
  const shown = stubPageNotices('granted')
  const { schedule } = await load('web')
  const links: unknown[] = []
  window.addEventListener('app:deep-link', (event) => links.push((event as CustomEvent).detail))
  const payload = { route: '/alerts', kind: 'alert' }
  expect(await schedule(1, 'T'.repeat(100), 'now', null, payload)).toBe(true)
  // A browser notice cannot be set for later, so this is refused and not shown; that is why three
  // calls lead to only two links.
  expect(await schedule(2, 'Later', '', Date.now() + 60_000)).toBe(false)
  expect(await schedule(3, 'Plain', '')).toBe(true)
  shown.forEach((notice) => notice.dispatchEvent(new Event('click')))
  expect(shown[0]!.title).toHaveLength(100)
  // The event carries the payload's fields both spread out and whole under `payload`. Without a
  // payload the click leads to '/'.
  expect(links).toEqual([{ ...payload, payload }, { route: '/' }])
})

// The phone says 'denied' in both rows and only the time differs. An instant refusal means no
// prompt appeared, so it counts as permanent and comes with the settings address; one that took
// 300 ms came from a person and may be asked again.
it.each([
  ['at once', 0, { granted: false, permanent: true, settingsUrl: 'app-settings:' }],
  ['after a prompt', 300, { granted: false, permanent: false, settingsUrl: null }],
])('takes a repeated refusal %s for what it is', async (_, answerMs, answer) => {
  Object.assign(service, { display: 'denied', answerMs })
  const { requestPermissionDetailed } = await load()
  expect(await requestPermissionDetailed()).toEqual(answer)
})

it('passes taps and arrivals to every handler until it is removed', async () => {
  const { onTap } = await load()
  const seen: unknown[] = []
  // Registered first, so the second handler hears anything only if this exception is contained.
  await onTap(() => {
    throw new Error('faulty')
  })
  const remove = await onTap((event) => seen.push(event))
  service.emit('localNotificationActionPerformed', { notification: { extra: { route: '/x' } } })
  // An arrival is passed on with `_foreground` added, which lets a handler tell it from a tap; the
  // tap above comes through unchanged.
  service.emit('localNotificationReceived', { id: 1, extra: {} })
  remove()
  service.emit('localNotificationReceived', { id: 2 })
  expect(seen).toEqual([
    { notification: { extra: { route: '/x' } } },
    { id: 1, extra: {}, _foreground: true },
  ])
})
