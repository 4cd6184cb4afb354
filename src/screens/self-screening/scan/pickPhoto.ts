import { messageOf } from '@/core/errors'
import type { DeviceServices } from '@/plugins/deviceServices'
import { loadService } from '@/plugins/platform'

/** Null where photos cannot be picked. */
export const loadPhotoLibrary = (): Promise<DeviceServices['camera'] | null> =>
  loadService('camera').then(
    (service) => (service?.Camera && service.CameraResultType && service.CameraSource ? service : null),
    () => null,
  )

/** A photo from the library as a data address; null when the officer changed their mind. */
export async function pickPhoto({
  Camera,
  CameraResultType,
  CameraSource,
}: DeviceServices['camera']): Promise<string | null> {
  try {
    const photo = await Camera.getPhoto({
      quality: 90,
      allowEditing: false,
      resultType: CameraResultType.DataUrl,
      source: CameraSource.Photos,
    })
    return photo.dataUrl ?? null
  } catch (error) {
    if (/cancel/i.test(messageOf(error))) return null
    throw error
  }
}
