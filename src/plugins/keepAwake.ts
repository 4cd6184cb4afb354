import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { loadService } from './platform'

const LONGEST_HOLD_MS = 30 * 60_000

const service = makePluginSandbox({
  name: 'keep-awake',
  importer: () => loadService('keepAwake'),
  settingsKey: CAPABILITY_KEYS.KEEPAWAKE,
})

let isHeld = false
let releaseTimer: ReturnType<typeof setTimeout> | undefined

async function hold(holdMs: number): Promise<boolean> {
  if (isHeld) return true
  const isAwake = await service.run(
    async ({ KeepAwake }) => {
      await KeepAwake.keepAwake()
      return true
    },
    { fallback: false },
  )
  if (isAwake) {
    isHeld = true
    clearTimeout(releaseTimer)
    releaseTimer = setTimeout(() => void deactivate(), holdMs)
  }
  return isAwake
}

async function release(): Promise<boolean> {
  if (!isHeld) return true
  clearTimeout(releaseTimer)
  const maySleep = await service.run(
    async ({ KeepAwake }) => {
      await KeepAwake.allowSleep()
      return true
    },
    { fallback: true },
  )
  isHeld = false
  return maySleep
}

// A view that is left while its hold is still being answered, or entered while the last one lets go, must
// find the screen as the later call wants it: each waits for the other kind.
let holding = Promise.resolve()
let releasing = Promise.resolve()

/** Keeps the screen on, at the longest for the given time. */
export function activate(holdMs = LONGEST_HOLD_MS): Promise<boolean> {
  const answer = releasing.then(() => hold(holdMs))
  holding = Promise.all([holding, answer]).then(() => {})
  return answer
}

/** Lets the screen sleep again. */
export function deactivate(): Promise<boolean> {
  const answer = holding.then(release)
  releasing = Promise.all([releasing, answer]).then(() => {})
  return answer
}

export const isActive = (): boolean => isHeld

export const isAvailable = service.isAvailable
