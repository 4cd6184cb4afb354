// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'

const BYTES = Uint8Array.from({ length: 70_000 }, (_, n) => n % 251)
const pdf = new Blob([BYTES], { type: 'application/pdf' })
const written: { path: string; data: string }[] = []
let downloads: string[]

async function load(platform: string, share: () => Promise<object> = async () => ({})) {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  replacePlatform(() => platform)
  replaceService('share', async () => ({ Share: { share } }))
  replaceService('filesystem', async () => ({
    Filesystem: {
      writeFile: async (options: (typeof written)[number]) => {
        written.push(options)
        return { uri: `file:///documents/${options.path}` }
      },
    } as never,
    Directory: { Documents: 'DOCUMENTS' } as never,
    Encoding: {} as never,
  }))
  return import('./share')
}

beforeEach(() => {
  localStorage.clear()
  written.length = 0
  downloads = []
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    downloads.push(this.download)
  })
  vi.stubGlobal('navigator', { onLine: true })
})

it.each([
  ['native', async () => ({})],
  ['native-file-only', () => Promise.reject(new Error('cancelled'))],
] as const)('writes the whole document on a phone and opens the share sheet: %s', async (target, share) => {
  const { sharePdf } = await load('android', share)
  expect(await sharePdf(pdf, { filename: 'Primary Report 2026/01.pdf' })).toEqual({
    shared: true,
    target,
    uri: 'file:///documents/Primary_Report_2026_01.pdf',
  })
  expect(Buffer.from(written[0]!.data, 'base64').equals(Buffer.from(BYTES))).toBe(true)
})

it('keeps the ending of a long name', async () => {
  const { sharePdf } = await load('android', async () => ({}))
  const result = await sharePdf(pdf, { filename: `${'Long place '.repeat(9)}.pdf` })
  expect(result).toMatchObject({ uri: expect.stringMatching(/\/documents\/.{76}\.pdf$/) })
})

it.each([
  ['takes it', { share: async () => {}, canShare: () => true }, 'web-share', []],
  ['is cancelled', { share: () => Promise.reject(new Error('cancelled')) }, 'download', ['report.pdf']],
  ['takes no files', { share: async () => {}, canShare: () => false }, 'download', ['report.pdf']],
  ['is missing', {}, 'download', ['report.pdf']],
])('downloads in a browser unless the page share sheet %s', async (_, page, target, files) => {
  vi.stubGlobal('navigator', page)
  const { sharePdf } = await load('web')
  expect(await sharePdf(pdf)).toEqual({ shared: true, target })
  expect([downloads, written]).toEqual([files, []])
})

it('leaves the device services alone while the switch is off', async () => {
  localStorage.setItem('cap.pdf_share.enabled', '0')
  const { sharePdf } = await load('android')
  expect(await sharePdf(pdf)).toEqual({ shared: true, target: 'download' })
  expect(written).toEqual([])
})
