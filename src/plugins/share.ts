import { downloadFile } from '@/core/download'
import { messageOf } from '@/core/errors'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { loadService } from './platform'

export interface ShareOptions {
  filename?: string
  title?: string
  text?: string
  /** The title of the native share sheet. */
  dialogTitle?: string
}
export type ShareResult =
  | { shared: true; target: 'native' | 'native-file-only'; uri: string }
  | { shared: true; target: 'web-share' | 'download' }
  | { shared: false; reason: 'no-channel' }

const LONGEST_NAME = 80
const SLICE_BYTES = 32_768

const shareSheet = makePluginSandbox({
  name: 'share',
  importer: () => loadService('share'),
  settingsKey: CAPABILITY_KEYS.PDF_SHARE,
  requiresNative: false,
})
const deviceFiles = makePluginSandbox({
  name: 'filesystem',
  importer: () => loadService('filesystem'),
  settingsKey: CAPABILITY_KEYS.PDF_SHARE,
  requiresNative: false,
})

/** A long name is cut before its ending: without ".pdf" nothing opens the document. */
function cleanName(name: string): string {
  const clean = name.replace(/[^A-Za-z0-9._-]+/g, '_')
  const ending = /\.\w{1,5}$/.exec(clean)?.[0] ?? ''
  return clean.slice(0, clean.length - ending.length).slice(0, LONGEST_NAME - ending.length) + ending
}

async function toBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const slices: string[] = []
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    slices.push(String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES)))
  }
  return btoa(slices.join(''))
}

/** A browser's form of these two services only pretends to have device files and a sheet for them. */
const hasShareSheet = async () =>
  (await deviceFiles.isNativeSupported()) &&
  (await deviceFiles.isAvailable()) &&
  (await shareSheet.isAvailable())

/** Writes the document to the device and opens the share sheet on it; null when it could not be written. */
async function shareNatively(
  file: Blob,
  path: string,
  options: { title: string; text: string; dialogTitle: string },
): Promise<ShareResult | null> {
  const uri = await deviceFiles.run(async ({ Filesystem, Directory }) => {
    const written = await Filesystem.writeFile({
      path,
      data: await toBase64(file),
      directory: Directory.Documents,
      recursive: true,
    })
    return written.uri
  })
  if (!uri) return null
  const isOpened = await shareSheet.run(
    async ({ Share }) => {
      await Share.share({ ...options, files: [uri] })
      return true
    },
    { fallback: false },
  )
  return { shared: true, target: isOpened ? 'native' : 'native-file-only', uri }
}

/** Tells whether the page's own sharing took the document. */
async function shareFromPage(
  document: Blob,
  name: string,
  options: { title: string; text: string },
): Promise<boolean> {
  try {
    if (typeof globalThis.navigator?.share !== 'function') return false
    const files = [new File([document], name, { type: 'application/pdf' })]
    if (navigator.canShare && !navigator.canShare({ files })) return false
    await navigator.share({ ...options, files })
    return true
  } catch (error) {
    console.debug('[share] web-share failed:', messageOf(error))
    return false
  }
}

/** Hands a PDF document on by the best way this device has: its share sheet, the page's, or a download. */
export async function sharePdf(
  document: Blob,
  {
    filename = 'report.pdf',
    title = 'DIZ Idavirodu Report',
    text = '',
    dialogTitle = 'Share report',
  }: ShareOptions = {},
): Promise<ShareResult> {
  const name = cleanName(filename)
  if (await hasShareSheet()) {
    const result = await shareNatively(document, name, { title, text, dialogTitle })
    if (result) return result
  }
  if (await shareFromPage(document, name, { title, text })) return { shared: true, target: 'web-share' }
  try {
    downloadFile(document, name)
    return { shared: true, target: 'download' }
  } catch (error) {
    console.debug('[share] download fallback failed:', messageOf(error))
    return { shared: false, reason: 'no-channel' }
  }
}

/** In a page the download always remains. */
export const isAvailable = async (): Promise<boolean> =>
  typeof document !== 'undefined' || (await shareSheet.isAvailable())
