/** Whether the device has a network. That a server answers, only a request can tell. */
export const isOnline = (): boolean => globalThis.navigator?.onLine !== false
