import { readFileSync } from 'node:fs'
import type { CapacitorConfig } from '@capacitor/cli'

const { VITE_UPDATE_SERVER: server, UPDATE_PUBLIC_KEY: keyFile } = process.env

/** An update replaces the whole application, so it comes from the deployment's own server and bears its signature. */
function updates() {
  if (!server) return { autoUpdate: 'off', updateUrl: '' } as const
  if (!server.startsWith('https://')) throw new Error('VITE_UPDATE_SERVER must be an https address.')
  if (!keyFile) throw new Error('UPDATE_PUBLIC_KEY must name the file of the key that signs the updates.')
  return {
    autoUpdate: 'atBackground',
    updateUrl: `${server.replace(/\/+$/, '')}/updates`,
    publicKey: readFileSync(keyFile, 'utf8'),
  } as const
}

const config: CapacitorConfig = {
  appId: 'zu.duv.edudoveva',
  appName: 'DIZ Idavirodu',
  webDir: 'dist',
  // Nothing is reported to the updater's makers.
  plugins: { CapacitorUpdater: { ...updates(), statsUrl: '', channelUrl: '' } },
}

export default config
