/*
 * Provides the panel's copy and export actions and reports their results to the user through
 * `tell`. Each one tries the clipboard and falls back when the browser refuses it, so a failed
 * write does not reject. The export tries the share sheet first on a phone, then the clipboard,
 * then the console. `findings` is a function so that the report holds what is known at the moment
 * of export, not when the panel was set up.
 */
import { messageOf } from '@/core/errors'
import { isNative, loadService } from '@/plugins/platform'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import type { EventLog } from './eventLog'
import { buildPanelReport, rawState, type PanelFindings } from './panelReport'

/** What leaves the panel: to the clipboard, to another application, and where neither works to the console. */
export function createPanelCopies(
  ota: ReturnType<typeof useOtaUpdate>,
  log: EventLog,
  tell: (text: string) => void,
  findings: () => PanelFindings,
) {
  async function copyDeviceId(): Promise<void> {
    // On the web there may be no ID; the placeholder is then copied like an ID.
    const text = ota.deviceId.value ?? '(not available — native only)'
    try {
      await navigator.clipboard.writeText(text)
      log.add('info', 'copy', `Device ID copied: ${text}`)
      tell(`✓ Copied: ${text}`)
    } catch {
      // Shows the ID itself, so that it can still be read off and typed by hand.
      tell(`Device ID: ${text}`)
    }
  }

  async function copyState(): Promise<void> {
    // `rawState` gives flat text pairs, so the JSON has keys such as "currentBundle.version" and
    // its numbers and booleans are strings.
    const state = { ...Object.fromEntries(rawState(ota)), capturedAt: new Date().toISOString() }
    const text = JSON.stringify(state, null, 2)
    try {
      await navigator.clipboard.writeText(text)
      log.add('info', 'copy', 'State JSON copied')
      tell('✓ State JSON copied to clipboard')
    } catch {
      console.info('[OtaDevPanel] state:', text)
      tell('Clipboard failed — state in console')
    }
  }

  async function copyLog(): Promise<void> {
    try {
      await navigator.clipboard.writeText(log.asText())
      // Adds no log line of its own, unlike the other copies.
      tell('✓ Event log copied')
    } catch {
      console.info(log.asText())
      tell('Printed to console')
    }
  }

  async function shareReport(name: string, data: string): Promise<void> {
    const [files, sheet] = await Promise.all([loadService('filesystem'), loadService('share')])
    // `exportReport` catches this and goes on to the clipboard.
    if (!files || !sheet) throw new Error('The file-system or the share plugin is missing.')
    const directory = files.Directory.Cache
    // The share sheet gets a file address, not the text, so the file has to be written before its
    // address is asked for and shared.
    await files.Filesystem.writeFile({ path: name, data, directory, encoding: files.Encoding.UTF8 })
    const { uri } = await files.Filesystem.getUri({ path: name, directory })
    await sheet.Share.share({
      title: 'OTA Diagnostics',
      text: 'OTA test panel diagnostic report',
      url: uri,
      dialogTitle: 'Share diagnostics',
    })
  }

  async function exportReport(): Promise<void> {
    // Built once, so the share sheet, the clipboard and the console get the same snapshot.
    const { name, text } = buildPanelReport(ota, findings())
    if (isNative()) {
      try {
        await shareReport(name, text)
        log.add('ok', 'export', `Diagnostics shared via Share sheet: ${name}`)
        // Leaves before the clipboard step, which would otherwise overwrite what the user has
        // there.
        return tell(`✓ Diagnostics shared: ${name}`)
      } catch (error) {
        const message = messageOf(error)
        log.add('warn', 'export', `Share sheet failed (${message}) — falling back to clipboard`)
      }
    }
    // Reached on the web, and on a phone after the share sheet failed.
    try {
      await navigator.clipboard.writeText(text)
      log.add('ok', 'export', `Diagnostics JSON (${text.length} chars) copied to clipboard`)
      tell(`✓ ${text.length} chars copied to clipboard`)
    } catch {
      log.add('warn', 'export', 'Clipboard write failed — see console')
      console.info('[OtaDevPanel] diagnostics:', text)
      tell('✗ Clipboard failed — diagnostics printed to console')
    }
  }

  return { copyDeviceId, copyState, copyLog, exportReport }
}
