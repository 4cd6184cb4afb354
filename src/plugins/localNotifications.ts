import { messageOf } from '@/core/errors'
import { emitPageEvent } from '@/core/pageEvents'
import { parseRecordTime } from '@/core/recordTime'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import type { DeviceServices } from './deviceServices'
import { isMissingHere, isNative, loadService } from './platform'

export type NoticePayload = Record<string, unknown>
/** A tap carries the notice under `notification`; one that arrives in the foreground is the notice itself. */
export type NoticeEvent = {
  notification?: { extra?: unknown }
  extra?: unknown
  _foreground?: true
  [member: string]: unknown
}
type Handler = (event: NoticeEvent) => unknown

export interface PermissionAnswer {
  granted: boolean
  /** Refused for good: only the system's settings can change it. */
  permanent: boolean
  settingsUrl: string | null
}

interface Notice {
  id: number | string
  title: unknown
  body: unknown
  /** None: shown at once. */
  at: Date | null
  payload: NoticePayload | null | undefined
}
type Service = DeviceServices['localNotifications']['LocalNotifications']

/**
 * Named without a sound it has the system's own. Android never changes a channel that it knows, so another
 * sound needs another id.
 */
const CHANNEL = {
  id: 'tavrin-alerts-2',
  name: 'Tavrin Alerts',
  description: 'Health surveillance alerts (high priority)',
  importance: 5,
  visibility: 1,
  lights: true,
  lightColor: '#00B4A6',
  vibration: true,
} as const
/** Silent: it asked for a sound file that the application lacks. */
const OLD_CHANNEL = 'tavrin-alerts'
/** iOS plays its own where the application has no file of this name; Android goes by the channel. */
const SOUND = 'default'

const LONGEST_TITLE = 80
const LONGEST_BODY = 240
const AT_ONCE_WITHIN_MS = 2000
/** A refusal this quick came from the system, without a prompt. */
const UNPROMPTED_MS = 200

const service = makePluginSandbox({
  name: 'local-notifications',
  importer: () => loadService('localNotifications'),
  settingsKey: CAPABILITY_KEYS.LOCAL_NOTIFS,
})

const textOf = (value: unknown): string => (value == null ? '' : String(value))

export const hasPermission = (): Promise<boolean> =>
  service.run(
    async ({ LocalNotifications }) => (await LocalNotifications.checkPermissions()).display === 'granted',
    { fallback: false },
  )

const ask = async (notifications: Service) => (await notifications.requestPermissions()).display === 'granted'

const answer = (granted: boolean, permanent = false): PermissionAnswer => ({
  granted,
  permanent,
  settingsUrl: permanent && isNative() ? 'app-settings:' : null,
})

/** Asks once more after a refusal, since only the time to the answer tells how final it is. */
async function askAfterRefusal(notifications: Service): Promise<PermissionAnswer> {
  const askedAt = Date.now()
  const granted = await ask(notifications).catch(() => false)
  return answer(granted, !granted && Date.now() - askedAt <= UNPROMPTED_MS)
}

export const requestPermissionDetailed = (): Promise<PermissionAnswer> =>
  service.run(
    async ({ LocalNotifications }) => {
      const state = await LocalNotifications.checkPermissions().then(
        (status) => status?.display,
        () => 'prompt',
      )
      if (state === 'granted') return answer(true)
      if (state === 'denied') return askAfterRefusal(LocalNotifications)
      return answer(await ask(LocalNotifications))
    },
    { fallback: answer(false) },
  )

export const requestPermission = async (): Promise<boolean> => (await requestPermissionDetailed()).granted

/** A reminder that was scheduled on the old channel would be lost with it. */
async function deleteOldChannel(notifications: Service): Promise<void> {
  const { notifications: waiting } = await notifications.getPending()
  if (!waiting.length) await notifications.deleteChannel({ id: OLD_CHANNEL })
}

let hasChannel = false

/** Without its channel a notice still shows, only less urgently; the next notice tries again. */
async function ensureChannel(): Promise<void> {
  if (hasChannel) return
  hasChannel = await service.run(
    async ({ LocalNotifications }) => {
      try {
        await LocalNotifications.createChannel(CHANNEL)
        await deleteOldChannel(LocalNotifications)
        return true
      } catch (error) {
        if (isMissingHere(error)) return true
        console.debug('[local-notifications] createChannel failed:', messageOf(error))
        return false
      }
    },
    { fallback: false },
  )
}

async function handOver(notifications: Service, { id, title, body, at, payload }: Notice): Promise<void> {
  await notifications.schedule({
    notifications: [
      {
        id: Number(id),
        title: textOf(title).slice(0, LONGEST_TITLE),
        body: textOf(body).slice(0, LONGEST_BODY),
        smallIcon: 'ic_stat_icon_config_sample',
        channelId: CHANNEL.id,
        sound: SOUND,
        autoCancel: true,
        ongoing: false,
        ...(payload ? { extra: payload } : {}),
        ...(at ? { schedule: { at } } : {}),
      },
    ],
  })
}

const scheduleNatively = (notice: Notice): Promise<'done' | 'refused' | 'failed'> =>
  service.run<'done' | 'refused' | 'failed'>(
    async ({ LocalNotifications }) => {
      if (!(await hasPermission()) && !(await requestPermission())) return 'refused'
      await ensureChannel()
      try {
        await handOver(LocalNotifications, notice)
        return 'done'
      } catch (error) {
        console.debug('[local-notifications] schedule failed:', messageOf(error))
        return 'failed'
      }
    },
    { fallback: 'refused' },
  )

function openFromPage(payload: Notice['payload']): void {
  window.focus()
  if (payload?.route) emitPageEvent('app:deep-link', { route: payload.route, kind: payload.kind, payload })
  else emitPageEvent('app:deep-link', { route: '/' })
}

/** Tells whether the page's own notification facility showed the notice. */
async function showFromPage({ id, title, body, payload }: Notice): Promise<boolean> {
  try {
    if (typeof Notification === 'undefined') return false
    if (Notification.permission === 'default') await Notification.requestPermission()
    if (Notification.permission !== 'granted') return false
    const shown = new Notification(textOf(title), { body: textOf(body), tag: String(id), data: payload })
    shown.addEventListener('click', () => openFromPage(payload))
    return true
  } catch {
    return false
  }
}

let toRetry: Notice[] = []

async function deliver(notice: Notice): Promise<boolean> {
  const outcome = await scheduleNatively(notice)
  if (outcome === 'done') return true
  if (!notice.at && (await showFromPage(notice))) return true
  // Only now: what the page has shown must not come again.
  if (outcome === 'failed') toRetry.push(notice)
  return false
}

/** Shows a notice at the given time, or at once when that is less than two seconds ahead. */
export function schedule(
  id: number | string,
  title: unknown,
  body: unknown,
  at?: Date | number | string | null,
  payload?: NoticePayload | null,
): Promise<boolean> {
  const time = parseRecordTime(at)
  const isAhead = time !== null && time.getTime() > Date.now() + AT_ONCE_WITHIN_MS
  return deliver({ id, title, body, at: isAhead ? time : null, payload })
}

function retryAll(): void {
  const notices = toRetry
  toRetry = []
  for (const { id, title, body, at, payload } of notices) void schedule(id, title, body, at, payload)
}

if (typeof document !== 'undefined') {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') retryAll()
  })
}

export const cancel = (id: number | string): Promise<boolean> =>
  service.run(
    async ({ LocalNotifications }) => {
      await LocalNotifications.cancel({ notifications: [{ id: Number(id) }] })
      return true
    },
    { fallback: false },
  )

export const listPending = () =>
  service.run(async ({ LocalNotifications }) => (await LocalNotifications.getPending()).notifications ?? [], {
    fallback: [],
  })

export const clearAll = (): Promise<boolean> =>
  service.run(
    async ({ LocalNotifications }) => {
      const pending = (await LocalNotifications.getPending()).notifications ?? []
      const notifications = pending.map(({ id }) => ({ id }))
      if (notifications.length) await LocalNotifications.cancel({ notifications })
      return true
    },
    { fallback: false },
  )

const handlers = new Set<Handler>()
let isListening = false

function tellHandlers(event: NoticeEvent): void {
  for (const handler of handlers) {
    try {
      handler(event)
    } catch {
      // The other handlers still hear of it.
    }
  }
}

/** Once a page, even when refused: a switch turned on later takes effect at the next start. */
async function listenOnce(): Promise<void> {
  if (isListening) return
  isListening = true
  await service.run(async ({ LocalNotifications }) => {
    await LocalNotifications.addListener('localNotificationActionPerformed', (event) =>
      tellHandlers({ ...event }),
    )
    await LocalNotifications.addListener('localNotificationReceived', (notice) =>
      tellHandlers({ ...notice, _foreground: true }),
    )
  })
}

/** Registers for taps, and for notices that arrive while the application is open; the answer removes it. */
export async function onTap(handler: Handler): Promise<() => void> {
  if (typeof handler !== 'function') return () => {}
  handlers.add(handler)
  await listenOnce()
  return () => {
    handlers.delete(handler)
  }
}

export const isAvailable = service.isAvailable
