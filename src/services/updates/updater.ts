import { deployment } from '@/core/deployment'
import { messageOf } from '@/core/errors'
import type { DeviceServices } from '@/plugins/deviceServices'
import { isNative, loadService } from '@/plugins/platform'
import { recordOf } from './updateAnswers'
import { updateState } from './updateState'

export type UpdaterModule = DeviceServices['updater']

export function isInNativeShell(): boolean {
  try {
    return isNative()
  } catch {
    return false
  }
}

async function load(): Promise<UpdaterModule | null> {
  try {
    return await loadService('updater')
  } catch (error) {
    console.warn('[ota] the updater could not be loaded:', messageOf(error))
    return null
  }
}

let loading: Promise<UpdaterModule | null> | undefined

/**
 * The native shell's updater; null outside the shell and where it is missing. A deployment without an
 * update server takes no updates, from nowhere.
 */
export const loadUpdaterPlugin = async (): Promise<UpdaterModule | null> =>
  isInNativeShell() && deployment.updateServer ? (loading ??= load()) : null

/** For operations that can't go on without it. */
export async function requireUpdater(): Promise<UpdaterModule> {
  const updater = await loadUpdaterPlugin()
  if (!updater) throw new Error('plugin_unavailable')
  return updater
}

const isWaiting = ({ id, version, status }: Record<string, unknown>): boolean =>
  Boolean(version) &&
  version !== 'builtin' &&
  id !== 'builtin' &&
  version !== updateState.currentBundle?.version &&
  (status === 'success' || status === 'pending')

/** Whether a downloaded bundle waits for its start. */
export async function hasDownloadedBundle({ CapacitorUpdater }: UpdaterModule): Promise<boolean> {
  try {
    const { bundles } = recordOf(await CapacitorUpdater.list())
    return Array.isArray(bundles) && bundles.some((bundle) => isWaiting(recordOf(bundle)))
  } catch {
    return updateState.isDownloaded
  }
}
