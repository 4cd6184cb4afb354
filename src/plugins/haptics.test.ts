// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})

async function load(platform: string, impact: (options: { style: string }) => Promise<void>) {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  const played: string[] = []
  const loader = vi.fn(async () => ({
    Haptics: {
      impact: async (options: { style: string }) => {
        // Recorded before the call settles, so a step that fails still shows up in the list.
        played.push(options.style)
        await impact(options)
      },
      notification: async ({ type }: { type: string }) => void played.push(type),
    },
    ImpactStyle: { Light: 'light', Medium: 'medium', Heavy: 'heavy' },
    NotificationType: { Success: 'success', Warning: 'warning', Error: 'error' },
  }))
  replacePlatform(() => platform)
  replaceService('haptics', loader as never)
  return { haptics: await import('./haptics'), played, loader }
}

it('plays a pattern in order and ends it at the first failure', async () => {
  const works = await load('android', async () => {})
  works.haptics.hapticCritical()
  // The pattern returns nothing to wait for and pauses for 90 ms between its two beats, hence the
  // polling.
  await vi.waitFor(() => expect(works.played).toEqual(['heavy', 'error']))

  const fails = await load('ios', () => Promise.reject(new Error('no motor')))
  fails.haptics.hapticCritical()
  // Waiting 120 ms outlasts the pause of 90 ms, so a second beat played in spite of the failure
  // would be in the list by now.
  await new Promise((resolve) => setTimeout(resolve, 120))
  expect(fails.played).toEqual(['heavy'])
})

it('loads nothing in a browser or while the officer has it off', async () => {
  const browser = await load('web', async () => {})
  browser.haptics.hapticSuccess()
  const phone = await load('android', async () => {})
  phone.haptics.setHapticsEnabled(false)
  phone.haptics.hapticSuccess()
  // One turn of the timer queue lets a wrongly started load reach the loader before the checks.
  await new Promise((resolve) => setTimeout(resolve))
  expect(browser.loader).not.toHaveBeenCalled()
  expect(phone.loader).not.toHaveBeenCalled()
  // The same module copy plays again at once, which shows that being off neither stored an empty
  // service nor needs a reload to undo.
  phone.haptics.setHapticsEnabled(true)
  phone.haptics.hapticSuccess()
  await vi.waitFor(() => expect(phone.played).toEqual(['success']))
})
