/*
 * Looks through the updater's folders and its stored record and returns the findings as rows for
 * display. It checks four places in turn, lists the contents of the first that is a folder, and
 * then reads the saved state. Each step turns its own errors into a row, so one unreadable place
 * does not end the audit. Off the phone it stops at once with a single row.
 */
import { messageOf } from '@/core/errors'
import { readText } from '@/core/storage'
import { withTimeout } from '@/core/timeLimit'
import type { DeviceServices } from '@/plugins/deviceServices'
import { isNative, loadService } from '@/plugins/platform'
import { recordOf } from '@/services/updates/updateAnswers'
import { OTA_STATE_KEY } from '@/services/updates/updateState'
import type { EventLog } from './eventLog'

export interface AuditRow {
  label: string
  value: string
  /** Null without a verdict. */
  ok: boolean | null
  mono?: boolean
}

type FileService = DeviceServices['filesystem']

/**
 * Limits in milliseconds for one call each, so a plugin that does not answer cannot hold up the
 * audit for good.
 */
const STAT_MS = 3000
const LIST_MS = 5000
const LISTED = 10

/** Where the updater keeps what it loads, and the bundles that it made of it. */
const PLACES = [
  { label: 'Data/capgo_downloads', directory: 'Data', path: 'capgo_downloads' },
  { label: 'Cache/capgo_downloads', directory: 'Cache', path: 'capgo_downloads' },
  { label: 'Data/versions', directory: 'Data', path: 'versions' },
  { label: 'Documents root (read test)', directory: 'Documents', path: '' },
] as const
/**
 * Taken from the table, so `directory` can only be a name that occurs there.
 */
type Place = (typeof PLACES)[number]

/**
 * Does not throw: a missing folder and a timeout both come back as a row with `ok: false`, and the
 * next place gets its turn.
 */
async function describe({ Filesystem, Directory }: FileService, { label, directory, path }: Place) {
  try {
    const found = await withTimeout(
      Filesystem.stat({ path, directory: Directory[directory] }),
      STAT_MS,
      label,
    )
    // A file under this name exists but is not `ok`, which also keeps it from being listed later.
    const isFolder = found.type === 'directory'
    const value = isFolder ? '✓ exists (directory)' : `✓ exists (${found.type}, ${found.size} B)`
    return { label, value, ok: isFolder }
  } catch (error) {
    const message = messageOf(error)
    // Absence is known only by the words of the message. With other wording the row shows the
    // error text instead; `ok` is false either way.
    const isMissing = message.includes('does not exist') || message.includes('No such')
    return { label, value: isMissing ? '— not found' : `error: ${message}`, ok: false }
  }
}

async function list(
  { Filesystem, Directory }: FileService,
  { label, directory, path }: Place,
  log: EventLog,
): Promise<AuditRow[]> {
  try {
    const { files } = await withTimeout(
      Filesystem.readdir({ path, directory: Directory[directory] }),
      LIST_MS,
      label,
    )
    log.add('ok', 'fs', `Found ${files.length} entries in ${label}`)
    // Shows the first ten entries, sizes in KB: 1536 bytes read as 1.5 KB. An entry without a size
    // gets a dash.
    const rows: AuditRow[] = files.slice(0, LISTED).map(({ name, size }) => ({
      label: `  ${name}`,
      value: typeof size === 'number' ? ` (${(size / 1024).toFixed(1)} KB)` : '—',
      ok: true,
    }))
    // With 13 entries this is 3, and the result has 12 rows: the count, ten entries and "…and 3
    // more". With ten or fewer the last row is left out.
    const more = files.length - rows.length
    return [
      { label: `${label} — entry count`, value: String(files.length), ok: files.length > 0, mono: true },
      ...rows,
      ...(more > 0 ? [{ label: `  …and ${more} more`, value: '', ok: null }] : []),
    ]
  } catch (error) {
    log.add('error', 'fs', `readdir failed: ${messageOf(error)}`)
    return [{ label: `${label} — readdir`, value: `error: ${messageOf(error)}`, ok: false }]
  }
}

/**
 * Reads the record straight from storage, not from the running service, so it shows what a restart
 * would find.
 */
function storedState(): AuditRow {
  const label = OTA_STATE_KEY
  const stored = readText(OTA_STATE_KEY)
  // Nothing stored is normal before the first save, hence no verdict.
  if (stored === null) return { label, value: '— empty (OTA state not yet persisted)', ok: null }
  try {
    const version = recordOf(recordOf(JSON.parse(stored)).currentBundle).version ?? null
    return { label, value: `✓ ${stored.length} chars — currentBundle=${version}`, ok: true }
  } catch (error) {
    // Text that is not JSON ends here as a row of its own, and the rows before it stay.
    return { label, value: `parse error: ${messageOf(error)}`, ok: false }
  }
}

/** What the updater has laid down on this device. */
export async function auditStorage(log: EventLog): Promise<AuditRow[]> {
  log.add('info', 'fs', 'File system audit started')
  // Has to come before the plugin is loaded and the folders are asked for.
  if (!isNative()) {
    log.add('warn', 'fs', 'File system audit skipped — not native')
    const value = 'Not native — file system audit requires Android APK'
    return [{ label: 'Platform', value, ok: false }]
  }
  const rows: AuditRow[] = []
  try {
    const service = await loadService('filesystem')
    if (!service) throw new Error('The file-system plugin is missing.')
    // One after the other, so the rows stand in the order of `PLACES`; the search below relies on
    // that.
    for (const place of PLACES) rows.push(await describe(service, place))
    // Matches places to rows by index, which works only while `rows` holds nothing but the rows of
    // the loop above. A row added earlier would shift the match. As the Documents root is last, it
    // is listed only when none of the updater's folders was found.
    const folder = PLACES.find((_, at) => rows[at]!.ok)
    if (folder) rows.push(...(await list(service, folder, log)))
    rows.push(storedState())
    log.add('ok', 'fs', `Audit complete — ${rows.length} rows`)
  } catch (error) {
    // The rows collected so far are kept and returned with this one.
    rows.push({ label: 'Audit error', value: messageOf(error), ok: false })
    log.add('error', 'fs', `Audit threw: ${messageOf(error)}`)
  }
  return rows
}
