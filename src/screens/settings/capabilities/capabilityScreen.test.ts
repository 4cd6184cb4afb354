// @vitest-environment happy-dom
import { beforeEach, expect, it } from 'vitest'
import { CAPABILITY_KEYS, setEnabled } from '@/plugins/capabilities'
import { CAPABILITY_CARDS, CAPABILITY_GROUPS } from './capabilityCards'
import { DEMONSTRATIONS } from './demonstrations'
import { probeCapabilities } from './probeCapabilities'

beforeEach(() => localStorage.clear())

async function statuses(): Promise<Record<string, string>> {
  const found: Record<string, string> = {}
  await probeCapabilities((id, status) => (found[id] = status))
  return found
}

it('tells what a browser can do', async () => {
  expect(await statuses()).toEqual({
    haptics: 'ready',
    network: 'ready',
    keepawake: 'na',
    barcode: 'na',
    localnotifs: 'na',
    pdfshare: 'ready',
    applock: 'off',
    directory: 'ready',
  })
  setEnabled(CAPABILITY_KEYS.APP_LOCK, true)
  setEnabled(CAPABILITY_KEYS.BARCODE, false)
  expect(await statuses()).toMatchObject({ applock: 'ready', barcode: 'off' })
})

it('shows every capability in one group', () => {
  const shown = CAPABILITY_GROUPS.flatMap(({ cards }) => cards)
  expect([...shown].sort()).toEqual(Object.keys(CAPABILITY_CARDS).sort())
})

it.each([
  ['keepawake', 'Plugin not available on this device.'],
  ['barcode', 'Nothing scanned (cancelled or unsupported).'],
  ['localnotifs', 'Not scheduled (permission denied or not supported).'],
  ['applock', 'Biometric unavailable · no PIN'],
] as const)('says honestly that a browser has no %s', async (id, text) => {
  expect(await DEMONSTRATIONS[id]!.run()).toBe(text)
})
