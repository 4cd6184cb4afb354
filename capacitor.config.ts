import { readFileSync } from 'node:fs'
import type { CapacitorConfig } from '@capacitor/cli'

/** What the build was made with, so that the phone looks for updates where its screens say. */
const { addresses, updateKey } = JSON.parse(readFileSync('dist/build.json', 'utf8')) as {
  addresses: { VITE_UPDATE_SERVER?: string }
  updateKey: string
}
const updateServer = addresses.VITE_UPDATE_SERVER?.replace(/\/+$/, '')

const config: CapacitorConfig = {
  appId: 'zu.duv.edudoveva',
  appName: 'DIZ Idavirodu',
  webDir: 'dist',
  plugins: {
    CapacitorUpdater: {
      // An update replaces the whole application: without a key to check its signature none is taken.
      autoUpdate: updateServer && updateKey ? 'atBackground' : 'off',
      updateUrl: updateServer ? `${updateServer}/updates` : '',
      publicKey: updateKey,
      // Nothing is reported to the updater's makers.
      statsUrl: '',
      channelUrl: '',
    },
  },
}

export default config
