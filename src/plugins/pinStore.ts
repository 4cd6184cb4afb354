import { bytesToHex, randomHex } from '@/core/ids'
import { readText, removeKey, writeText } from '@/core/storage'

const PIN_HASH_KEY = 'app.lock.pin_hash'
const PIN_SALT_KEY = 'app.lock.pin_salt'
const SHORTEST_PIN = 4
const LONGEST_PIN = 10

/** Where a PIN lies: on the device, or in memory for a test that must not touch the officer's own. */
export interface PinStorage {
  read: (key: string) => string | null
  /** Tells whether the text was stored. */
  write: (key: string, text: string) => boolean
  remove: (key: string) => unknown
}
const DEVICE: PinStorage = { read: readText, write: writeText, remove: removeKey }

const digitsOf = (pin: unknown): string => String(pin ?? '').replace(/\D/g, '')

function newSalt(): string {
  try {
    return randomHex(16)
  } catch {
    return `${Date.now()}${Math.random().toString(16).slice(2)}`
  }
}

async function sha256Hex(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return bytesToHex(new Uint8Array(digest))
}

export function createPinStore({ read, write, remove }: PinStorage = DEVICE) {
  /** Stores both or leaves what was there: half a pair would lock the officer out. */
  function store(salt: string, hash: string): boolean {
    const saltBefore = read(PIN_SALT_KEY)
    if (write(PIN_SALT_KEY, salt) && write(PIN_HASH_KEY, hash)) return true
    if (saltBefore === null) remove(PIN_SALT_KEY)
    else write(PIN_SALT_KEY, saltBefore)
    return false
  }

  return {
    hasPin: (): boolean => Boolean(read(PIN_HASH_KEY) && read(PIN_SALT_KEY)),

    /** Takes 4 to 10 digits, whatever stands between them; tells whether the PIN was stored. */
    async enrollPin(pin: unknown): Promise<boolean> {
      const digits = digitsOf(pin).slice(0, LONGEST_PIN)
      if (digits.length < SHORTEST_PIN) return false
      const salt = newSalt()
      try {
        return store(salt, await sha256Hex(`${salt}:${digits}`))
      } catch {
        return false
      }
    },

    async verifyPin(pin: unknown): Promise<boolean> {
      const salt = read(PIN_SALT_KEY)
      const hash = read(PIN_HASH_KEY)
      if (!salt || !hash) return false
      try {
        return (await sha256Hex(`${salt}:${digitsOf(pin)}`)) === hash
      } catch {
        return false
      }
    },

    forgetPin(): void {
      remove(PIN_HASH_KEY)
      remove(PIN_SALT_KEY)
    },
  }
}
