/*
 * Describes the device plugins in the form the application uses them. The imports are type-only,
 * so nothing here loads a plugin at run time. DeviceServices ties each service name to the module
 * its loader must yield, and a loader or a test's replacement is held to that shape. Three plugins
 * are written out by hand, largely with unknown answers, which forces the reading code to check
 * them.
 */
import type { BarcodeScannerPlugin } from '@capacitor-mlkit/barcode-scanning'
import type { KeepAwakePlugin } from '@capacitor-community/keep-awake'
import type { AppPlugin } from '@capacitor/app'
import type { CameraPlugin, CameraResultType, CameraSource } from '@capacitor/camera'
import type { PluginListenerHandle } from '@capacitor/core'
import type { Directory, Encoding, FilesystemPlugin } from '@capacitor/filesystem'
import type { HapticsPlugin, ImpactStyle, NotificationType } from '@capacitor/haptics'
import type { KeyboardPlugin } from '@capacitor/keyboard'
import type { LocalNotificationsPlugin } from '@capacitor/local-notifications'
import type { NetworkPlugin } from '@capacitor/network'
import type { SharePlugin } from '@capacitor/share'
import type { BiometryType, NativeBiometricPlugin } from '@capgo/capacitor-native-biometric'

/** Installs on-device recognition modules. */
export interface ModuleInstallPlugin {
  /**
   * The answer's shape is left open, so it has to be narrowed before a field is read; progress
   * arrives separately through addListener.
   */
  install(options: { moduleId: string }): Promise<unknown>
  isAvailable(options: { moduleId: string }): Promise<unknown>
  /**
   * Both byte counts are unknown and may be absent, so a listener has to establish that they are
   * numbers before it computes a share, such as 50 of 200 bytes being a quarter.
   */
  addListener(
    event: 'progress',
    listener: (event: { moduleId?: unknown; bytesSoFar?: unknown; bytesTotal?: unknown }) => void,
  ): Promise<PluginListenerHandle>
}

/** Reads the text on a photo. */
export interface TextRecognitionPlugin {
  recognizeImage(options: { path: string; rotation: number }): Promise<unknown>
  /**
   * The image is passed as text, so binary data has to be encoded before the call.
   */
  recognizeBytes(options: { bytes: string; rotation: number }): Promise<unknown>
  /**
   * An empty object is a valid answer here, so a missing field must not be taken for a yes.
   */
  isAvailable(): Promise<{ available?: boolean }>
}

/** Replaces the application's bundle over the air. Its answers are checked where they are read. */
export interface UpdaterPlugin {
  notifyAppReady(): Promise<unknown>
  current(): Promise<unknown>
  list(): Promise<unknown>
  getDeviceId(): Promise<unknown>
  getPluginVersion(): Promise<unknown>
  getChannel(): Promise<unknown>
  getLatest(): Promise<unknown>
  reload(): Promise<void>
  /**
   * Any string is accepted as an event name, so the compiler does not catch a misspelt one.
   */
  addListener(event: string, listener: (event: unknown) => void): Promise<PluginListenerHandle>
}

/**
 * What each loader yields: a module whose members are the service's entry points. The entry point itself
 * must never be the result of a promise, since it answers to every name, `then` included.
 */
export interface DeviceServices {
  /**
   * Pick admits only the named methods: calling another one of the plugin does not compile until
   * it is added here.
   */
  app: { App: Pick<AppPlugin, 'addListener' | 'exitApp' | 'getInfo'> }
  barcodeScanner: { BarcodeScanner: BarcodeScannerPlugin }
  biometric: {
    NativeBiometric: Pick<NativeBiometricPlugin, 'isAvailable' | 'verifyIdentity'>
    /**
     * This is the enum object itself, not one of its values. It has to come from the loader
     * because the import above vanishes at run time, while biometric.ts looks names up in it.
     */
    BiometryType: typeof BiometryType
  }
  camera: {
    Camera: Pick<CameraPlugin, 'checkPermissions' | 'requestPermissions' | 'getPhoto'>
    CameraResultType: typeof CameraResultType
    CameraSource: typeof CameraSource
  }
  filesystem: {
    Filesystem: Pick<FilesystemPlugin, 'writeFile' | 'stat' | 'readdir' | 'getUri'>
    Directory: typeof Directory
    Encoding: typeof Encoding
  }
  haptics: {
    Haptics: Pick<HapticsPlugin, 'impact' | 'notification'>
    ImpactStyle: typeof ImpactStyle
    NotificationType: typeof NotificationType
  }
  keepAwake: { KeepAwake: Pick<KeepAwakePlugin, 'keepAwake' | 'allowSleep'> }
  keyboard: { Keyboard: Pick<KeyboardPlugin, 'addListener'> }
  localNotifications: { LocalNotifications: LocalNotificationsPlugin }
  moduleInstall: { ModuleInstall: ModuleInstallPlugin }
  network: { Network: Pick<NetworkPlugin, 'getStatus' | 'addListener'> }
  share: { Share: Pick<SharePlugin, 'share'> }
  textRecognition: { TextRecognition: TextRecognitionPlugin }
  updater: { CapacitorUpdater: UpdaterPlugin }
}
