import * as barcode from '@/plugins/barcode'
import { isEnabled } from '@/plugins/capabilities'
import * as keepAwake from '@/plugins/keepAwake'
import * as localNotifications from '@/plugins/localNotifications'
import * as share from '@/plugins/share'
import { CAPABILITY_CARDS, type CapabilityId } from './capabilityCards'

export type CapabilityStatus = 'ready' | 'off' | 'na'

const always = async () => true

/** Whether this device has what the capability needs; in the order in which they are looked at. */
const IS_THERE: Readonly<Record<CapabilityId, () => Promise<boolean>>> = {
  haptics: always,
  network: always,
  keepawake: keepAwake.isAvailable,
  barcode: barcode.isAvailable,
  localnotifs: localNotifications.isAvailable,
  pdfshare: share.isAvailable,
  // The PIN locks every device that can keep a secret, with a fingerprint reader or without.
  applock: async () => globalThis.crypto?.subtle !== undefined,
  directory: always,
}

/** How each capability stands on this device, told one by one. */
export async function probeCapabilities(
  tell: (id: CapabilityId, status: CapabilityStatus) => void,
): Promise<void> {
  for (const [id, isThere] of Object.entries(IS_THERE) as [CapabilityId, () => Promise<boolean>][])
    tell(id, !isEnabled(CAPABILITY_CARDS[id].key) ? 'off' : (await isThere()) ? 'ready' : 'na')
}
