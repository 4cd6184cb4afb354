/*
 * Checks two readings of one record, the addresses and the update key: what `obstacleTo` objects
 * to in a build, and how the Capacitor configuration sets up the updater.
 */
import { expect, it, vi } from 'vitest'
import { obstacleTo } from './obstacle.mjs'

const SERVER = { VITE_SERVER_ADDRESS: 'https://health.example' }
const UPDATES = { ...SERVER, VITE_UPDATE_SERVER: 'https://updates.example/' }

it.each([
  [null, /no built application/],
  [{ addresses: {}, updateKey: '' }, /knows no server/],
  [{ addresses: { VITE_SERVER_ADDRESS: 'http://10.0.0.5' } }, /VITE_SERVER_ADDRESS is http:\/\/10.0.0.5/],
  [{ addresses: { ...SERVER, VITE_TRANSLATION_SERVER: 'HTTP://words' } }, /VITE_TRANSLATION_SERVER/],
  [{ addresses: UPDATES, updateKey: '' }, /UPDATE_PUBLIC_KEY/],
])('says why phones could not use the build %j', (facts, reason) => {
  expect(obstacleTo(facts)).toMatch(reason)
})

it.each([
  [
    UPDATES,
    'key',
    { autoUpdate: 'atBackground', updateUrl: 'https://updates.example/updates', publicKey: 'key' },
  ],
  [UPDATES, '', { autoUpdate: 'off' }],
  [SERVER, 'key', { autoUpdate: 'off', updateUrl: '' }],
])('has phones updated as the build %j with the key "%s" says', async (addresses, updateKey, updater) => {
  // Each row needs the configuration evaluated anew; a cached module would still hold the settings
  // of the row before.
  vi.resetModules()
  vi.doMock('node:fs', () => ({ readFileSync: () => JSON.stringify({ addresses, updateKey }) }))
  const { default: config } = await import('../../capacitor.config.ts')
  expect(config.plugins.CapacitorUpdater).toMatchObject(updater)
  // Rows without a key are left out, as an update server with an empty key is itself an obstacle.
  if (updateKey) expect(obstacleTo({ addresses, updateKey })).toBeNull()
})
