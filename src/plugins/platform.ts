import { Capacitor, registerPlugin } from '@capacitor/core'
import type { DeviceServices } from './deviceServices'

export type NativePlatform = 'android' | 'ios' | 'web'
export type ServiceName = keyof DeviceServices
type Loader<Name extends ServiceName> = () => Promise<DeviceServices[Name] | null>

/** An update over the air may reach a shell that is older than the service. */
const isInShell = (plugin: string): boolean => Capacitor.isPluginAvailable(plugin)

const loaders: { [Name in ServiceName]: Loader<Name> } = {
  app: () => import('@capacitor/app'),
  barcodeScanner: () => import('@capacitor-mlkit/barcode-scanning'),
  biometric: () => import('@capgo/capacitor-native-biometric'),
  camera: () => import('@capacitor/camera'),
  filesystem: () => import('@capacitor/filesystem'),
  haptics: () => import('@capacitor/haptics'),
  keepAwake: () => import('@capacitor-community/keep-awake'),
  keyboard: () => import('@capacitor/keyboard'),
  localNotifications: () => import('@capacitor/local-notifications'),
  moduleInstall: async () => {
    if (!isInShell('ModuleInstall')) return null
    return {
      ModuleInstall: registerPlugin<DeviceServices['moduleInstall']['ModuleInstall']>('ModuleInstall'),
    }
  },
  network: () => import('@capacitor/network'),
  share: () => import('@capacitor/share'),
  textRecognition: async () =>
    isInShell('CapacitorPluginMlKitTextRecognition') ? import('./textRecognition') : null,
  updater: async () =>
    isNative() && !isInShell('CapacitorUpdater') ? null : import('@capgo/capacitor-updater'),
}

let askPlatform = (): string => Capacitor.getPlatform()

/** Where the application runs. The bridge object exists in browsers too, so only its answer counts. */
export function nativePlatform(): NativePlatform {
  const name = askPlatform()
  return name === 'android' || name === 'ios' ? name : 'web'
}

export const isNative = (): boolean => nativePlatform() !== 'web'

/** The service's module, loaded at its first use; null where this device has none. */
export const loadService = <Name extends ServiceName>(name: Name): Promise<DeviceServices[Name] | null> =>
  loaders[name]()

/** Whether a call failed because this platform's form of the service has no such operation. */
export const isMissingHere = (error: unknown): boolean =>
  (error as { code?: unknown } | null)?.code === 'UNIMPLEMENTED'

/** Puts another platform answer in place until the returned function is called. */
export function replacePlatform(answer: () => string): () => void {
  const before = askPlatform
  askPlatform = answer
  return () => {
    askPlatform = before
  }
}

/** Puts another loader in place until the returned function is called. */
export function replaceService<Name extends ServiceName>(name: Name, loader: Loader<Name>): () => void {
  const before: Loader<Name> = loaders[name]
  const put = (next: Loader<Name>) => Object.assign(loaders, { [name]: next })
  put(loader)
  return () => {
    put(before)
  }
}
