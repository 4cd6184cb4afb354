/** Every event that parts of the page tell each other, with what it carries. */
export interface PageEvents {
  'app:deep-link': { route?: unknown; kind?: unknown; payload?: unknown }
  'rbac-denied': { route: string; perm: string }
  'capability-changed': { key: string; value: unknown }
  'network-changed': { connected: boolean; connectionType: string }
  'tour-event': { type: string; tourId?: string; [member: string]: unknown }
  'app-lock-changed': { enabled?: boolean; [member: string]: unknown }
  'app-lock-request-setup': undefined
  'app:lang-changed': { lang: string }
  'i18n:translation-ready': { lang: string; count: number }
  'i18n:offline-notice': { pending: number; message: string }
  /** Readers take the bundle or the tree afresh; what comes along is for logs and tests. */
  'poe-main-updated': { etag: string | null; version: unknown; counts: unknown; source?: string } | undefined
  'geo-tree-updated': { signature: string | null; counts: unknown } | undefined
  /** Why the database does not open: another tab holds its older version, or the browser does not answer. */
  'database-trouble': 'blocked' | 'silent' | null
  /** There was no database, or no longer. */
  'database-created': undefined
  /** Nothing can be read or stored on this page any more; a new one can. */
  'database-lost': undefined
  'tavrin-model-state': { id: string; status: string; progressPct: number; reason: string | null }
  'tavrin-model-confirm-needed': { id: string; sizeMb: number }
  /** Without an id it answers whatever was asked. */
  'tavrin-model-confirm-response': { id?: string; response?: unknown } | string | undefined
  /** The server has begun, or ceased, to turn an officer away. */
  'account-switched': undefined
  /** Others did something to a case that an officer of this phone worked on, or he has been told of it. */
  'case-notice': undefined
  [syncEvent: `sync-engine:${string}`]: unknown
}

const page: EventTarget = typeof window === 'undefined' ? new EventTarget() : window

export function emitPageEvent<Name extends keyof PageEvents>(
  name: Name,
  ...detail: undefined extends PageEvents[Name] ? [detail?: PageEvents[Name]] : [detail: PageEvents[Name]]
): void {
  page.dispatchEvent(new CustomEvent(name, { detail: detail[0] }))
}

/** Listens until the returned function is called. */
export function onPageEvent<Name extends keyof PageEvents>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): () => void {
  const handle = (event: Event) => listener((event as CustomEvent<PageEvents[Name]>).detail)
  page.addEventListener(name, handle)
  return () => page.removeEventListener(name, handle)
}
