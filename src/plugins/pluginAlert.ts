/** What went wrong, in words for the officer. "{detail}" is what follows the first ":" of the reason code. */
const PLUGIN_FAILURE_CODES: Readonly<Record<string, string>> = Object.freeze({
  'camera-import-failed':
    'Camera plugin is not installed in this APK build. Contact your system administrator to reinstall the app.',
  'camera-not-available': 'No camera hardware was found. This device may not have a back-facing camera.',
  'ocr-not-available':
    'The text-recognition plugin is unavailable. The ML Kit OCR model may not be installed.',
  unbundled:
    'The OCR model was removed from this build to reduce APK size. Contact support to get an OCR-enabled build.',
  'recognizer-init-failed':
    'ML Kit text recognizer failed to initialise. Google Play Services may be out of date or unavailable.',
  'input-image-failed': 'The photo could not be passed to the OCR engine. The image file may be corrupt.',
  'process-error': 'ML Kit OCR threw an exception during processing{detail}.',
  'handler-error': 'OCR success handler threw{detail}. This is a bug — please report it.',
  'orchestrator-error': 'The scanning orchestrator hit an unexpected error{detail}. Please report this.',
  'content-uri-unsupported': 'Content URIs are not supported for OCR — only file:// paths are accepted.',
  'not-native': 'This feature requires a native Android build. It does not work in web / browser mode.',
})

function splitCode(code: string): { base: string; detail: string } {
  const colon = code.indexOf(':')
  return colon < 0
    ? { base: code, detail: '' }
    : { base: code.slice(0, colon), detail: code.slice(colon + 1) }
}

const isKnown = (code: string) => Object.hasOwn(PLUGIN_FAILURE_CODES, code)

/** Tells a failure of the device's service from an ordinary outcome, such as a cancelled photo. */
export const isRealPluginFailure = (code: unknown): boolean =>
  typeof code === 'string' && (isKnown(code) || isKnown(splitCode(code).base))

export function explainFailure(code: string | null | undefined): string {
  if (!code) return 'Unknown error'
  const { base, detail } = splitCode(code)
  if (!isKnown(base)) return detail ? `${base} — ${detail}` : base
  return PLUGIN_FAILURE_CODES[base]!.replace('{detail}', () => (detail ? `: ${detail}` : ''))
}

function element(name: string, ...content: (Node | string)[]): HTMLElement {
  const made = document.createElement(name)
  made.append(...content)
  return made
}

/** Made of text nodes: the code and the headline can carry any error's text. */
function messageNodes(feature: string, code: string | null | undefined, headline: string | null | undefined) {
  const details = element(
    'small',
    `Technical detail: ${explainFailure(code)}`,
    element('br'),
    'Reason code: ',
    element('code', code || 'unknown'),
    element('br'),
    `Feature: ${feature}`,
  )
  details.style.color = 'var(--ink-3)'
  return headline ? [element('strong', headline), element('br'), element('br'), details] : [details]
}

/** Explains a device failure to the officer; returns once the dialog is on screen. */
export async function pluginAlert(
  feature: string,
  code?: string | null,
  headline?: string | null,
): Promise<void> {
  try {
    const { alertController } = await import('@ionic/vue')
    const dialog = await alertController.create({
      header: `${feature} plugin error`,
      message: '',
      buttons: ['OK'],
      cssClass: 'plugin-failure-alert',
    })
    dialog.querySelector('.alert-message')?.append(...messageNodes(feature, code, headline))
    await dialog.present()
  } catch {
    // The caller shows its own line as well.
  }
}
