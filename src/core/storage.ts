/** Storage may be full, blocked or missing; that is an ordinary answer here, never an exception. */
export type StorageArea = 'local' | 'tab'

const areaOf = (area: StorageArea): Storage =>
  area === 'local' ? globalThis.localStorage : globalThis.sessionStorage

export function readText(key: string, area: StorageArea = 'local'): string | null {
  try {
    return areaOf(area).getItem(key)
  } catch {
    return null
  }
}

/** Tells whether the text was stored. */
export function writeText(key: string, text: string, area: StorageArea = 'local'): boolean {
  try {
    areaOf(area).setItem(key, text)
    return true
  } catch {
    return false
  }
}

export function removeKey(key: string, area: StorageArea = 'local'): boolean {
  try {
    areaOf(area).removeItem(key)
    return true
  } catch {
    return false
  }
}

/** The parsed value, or null when it is missing or unreadable. The caller checks its shape. */
export function readJson<T = unknown>(key: string, area: StorageArea = 'local'): T | null {
  const text = readText(key, area)
  if (text === null) return null
  try {
    return JSON.parse(text) as T
  } catch {
    return null
  }
}

export function writeJson(key: string, value: unknown, area: StorageArea = 'local'): boolean {
  try {
    return writeText(key, JSON.stringify(value), area)
  } catch {
    return false
  }
}
