import { loadService } from '@/plugins/platform'

const QUALITY = 70

/** Where the picture lies on this device. Fails with the camera's own words, also when the officer cancels. */
export async function takeEvidencePhoto(): Promise<string | null> {
  const service = await loadService('camera')
  if (!service) throw new Error('No camera on this device')
  const { Camera, CameraResultType, CameraSource } = service
  const photo = await Camera.getPhoto({
    quality: QUALITY,
    allowEditing: false,
    resultType: CameraResultType.Uri,
    source: CameraSource.Prompt,
    webUseInput: true,
  })
  return photo.webPath || photo.path || null
}
