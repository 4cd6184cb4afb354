import { reactive } from 'vue'
import { messageOf } from '@/core/errors'
import { readText, writeText } from '@/core/storage'
import { t, tWith } from '@/i18n/displayLanguage'
import { hapticSuccess } from '@/plugins/haptics'
import type { ProgressDetails, ProgressEvent } from '@/services/passportScan/progress'
import { isScanMocked } from '@/services/scanMock'
import { parseTravelDocument, type ParsedTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import { confirmDialog } from '@/ui/dialogs'
import { contradictions, type EnteredTraveller } from './contradictions'
import { CAPTURE_WORDS, type PanelWords } from './panelWords'

const GUIDE_KEY = 'pp_guide_collapsed_v1'
const FEATURE = 'Passport Scanner'

export type ScanSource = 'camera' | 'gallery'

/** What the officer reads while a photo is taken and read; undefined leaves the line as it is. */
function progressText(
  event: ProgressEvent,
  { phase, attempt = 1, source, passNum, totalPasses, label, guidance }: ProgressDetails = {},
): string | undefined {
  switch (event) {
    case 'permission-check':
      return phase === 'requesting' ? t('Requesting camera permission…') : undefined
    case 'photo-start':
      if (attempt > 1) return tWith('Attempt {attempt} — reposition and shoot again', { attempt })
      return source === 'gallery'
        ? t('Pick the passport photo…')
        : t('Photograph the data page — keep the MRZ in frame')
    case 'ocr-start':
      return t('Reading the document…')
    case 'ocr-pass':
      return `${tWith('Pass {pass}/{all}', { pass: passNum ?? 1, all: totalPasses ?? 1 })} — ${label || t('analysing')}…`
    case 'retry-guidance':
      return t(guidance || 'Adjust and try again.')
    case 'photo-done':
      return t('Analysing image…')
    default:
      return undefined
  }
}

/** Browsers take photos, but can't read them. */
async function canReadPhotos(): Promise<boolean> {
  if (isScanMocked()) return true
  const { isRecognizerAvailable } = await import('@/services/passportScan/recognizer')
  return isRecognizerAvailable()
}

interface FilledForm {
  /** Whom the form is about so far. */
  entered: () => EnteredTraveller
  /**
   * Fills the form, and says false when there was nothing left to fill. `isReplacing`: what was entered is
   * somebody else's or wrong, and the document takes its place.
   */
  apply: (found: ParsedTravelDocument, isReplacing: boolean) => unknown
}

/** Reads a traveller's document by camera, photo or pasted text. */
export function createDocumentPanel({ entered, apply }: FilledForm, words: PanelWords = CAPTURE_WORDS) {
  const panel = reactive({
    open: false,
    mode: 'menu' as 'menu' | 'paste' | 'result' | 'unavailable',
    pasted: '',
    result: null as ParsedTravelDocument | null,
    error: '',
    status: '',
    progress: '',
    busy: false,
    guideCollapsed: readText(GUIDE_KEY) !== '0',
  })

  let openings = 0

  function openDocumentPanel(): void {
    openings += 1
    Object.assign(panel, { open: true, mode: 'menu', pasted: '', result: null, error: '', status: '' })
  }

  function closeDocumentPanel(): void {
    panel.open = false
  }

  function switchMode(mode: 'menu' | 'paste'): void {
    panel.mode = mode
    panel.error = ''
  }

  function showResult(result: ParsedTravelDocument): void {
    panel.result = result
    panel.mode = 'result'
  }

  function noteGuide(isOpen: boolean): void {
    panel.guideCollapsed = !isOpen
    writeText(GUIDE_KEY, isOpen ? '0' : '1')
  }

  async function explain(reason: string, hint: string | null): Promise<void> {
    const { isRealPluginFailure, pluginAlert } = await import('@/plugins/pluginAlert')
    if (isRealPluginFailure(reason)) void pluginAlert(FEATURE, reason, hint)
  }

  async function runPanelScan(source: ScanSource): Promise<void> {
    if (panel.busy) return
    if (words.unavailable && !(await canReadPhotos())) {
      panel.mode = 'unavailable'
      return
    }
    const status = source === 'gallery' ? 'Opening gallery…' : 'Opening camera…'
    Object.assign(panel, { busy: true, error: '', progress: '', status })
    const opening = openings
    try {
      const { scanPassport } = await import('@/services/passportScan/scanPassport')
      const scan = await scanPassport({
        source,
        onProgress: (event, details) => {
          panel.progress = progressText(event, details) ?? panel.progress
        },
      })
      // Whoever did not wait for it may have the next traveller's document in hand.
      if (opening !== openings) return
      Object.assign(panel, { status: '', progress: '' })
      if (scan.ok) return showResult(scan.doc)
      if (scan.reason === 'photo-cancelled') return
      if (scan.reason === 'permission-permanent' && scan.settingsUrl) {
        panel.error = 'Camera access is blocked. Open Settings → App → Permissions → Camera, then try again.'
        return
      }
      panel.error = scan.hint || 'Scan failed. Try a brighter photo, pick from gallery, or paste the MRZ.'
      await explain(scan.reason, scan.hint)
    } catch (error) {
      console.error('[passport-scan] outer-throw:', messageOf(error))
      panel.error = 'Passport scanner failed. Pick from gallery, paste the MRZ, or type the name manually.'
      await explain(`orchestrator-error:${messageOf(error) || 'unknown'}`, null).catch(() => {})
    } finally {
      panel.busy = false
      panel.progress = ''
      if (panel.mode !== 'result') panel.status = ''
    }
  }

  function parsePastedDocument(): void {
    panel.error = ''
    const text = panel.pasted.trim()
    if (!text) {
      panel.error = words.paste.empty
      return
    }
    try {
      const result = parseTravelDocument(text)
      if (result?.name) showResult(result)
      else panel.error = words.paste.nameless
    } catch (error) {
      console.debug('[document-panel] paste throw:', messageOf(error))
      panel.error = words.paste.unreadable
    }
  }

  async function applyResult(): Promise<void> {
    const found = panel.result
    if (!found) return
    const others = contradictions(entered(), found)
    const question = {
      title: t("Is this the traveller's document?"),
      message: `${t('It says something else than what was entered:')}\n${others.join('\n')}`,
      confirm: t('Yes, take it'),
      cancel: t('No'),
    }
    if (others.length && !(await confirmDialog(question))) return
    if (apply(found, others.length > 0) !== false) hapticSuccess()
    panel.status = ''
    closeDocumentPanel()
  }

  return {
    panel,
    words,
    openDocumentPanel,
    closeDocumentPanel,
    switchMode,
    noteGuide,
    runPanelScan,
    parsePastedDocument,
    applyResult,
  }
}

export type DocumentPanel = ReturnType<typeof createDocumentPanel>
