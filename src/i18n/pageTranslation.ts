import { deployment } from '@/core/deployment'
import { readText, writeText } from '@/core/storage'
import './pageTranslation.css'

/** What the outside widget's script offers once it has loaded. */
interface TranslateWidget {
  TranslateElement: {
    new (options: Record<string, unknown>, hostId: string): unknown
    InlineLayout: { SIMPLE: unknown }
  }
}

declare global {
  /** Switches page translation to a language and reloads the page. */
  var __POE_TRANSLATE_TO__: ((lang: string) => void) | undefined
  var __POE_RESET_TRANSLATE__: (() => void) | undefined
  var __POE_GET_CURRENT_LANG__: (() => string) | undefined
  /** True once the widget stands. */
  var __POE_GT_READY: boolean | undefined
  /** Called by the widget's own script. */
  var googleTranslateElementInit: (() => void) | undefined
  var google: { translate: TranslateWidget } | undefined
}

const COOKIE = 'googtrans'
const CLEANED_KEY = 'poe_translate_v8_clean'
const LANG_KEY = 'qb_poe_lang_v1'
const HOST_ID = 'google_translate_element'
const CALLBACK = 'googleTranslateElementInit'
const WIDGET_LANGS = 'en,fr,sw,rw,ar,pt,es,zh-CN,de,nl,it,am,ha,yo,zu'

/** The other codes are the same in the application and in the widget. */
const widgetCodeOf = (lang: string) => (lang === 'zh' ? 'zh-CN' : lang)

/** Written for every form of the host, so that it also holds in the native shell's local one. */
function setCookie(value: string) {
  const expires = value ? 'Fri, 31 Dec 9999 23:59:59 GMT' : 'Thu, 01 Jan 1970 00:00:00 GMT'
  const host = location.hostname
  for (const domain of ['', `; domain=${host}`, `; domain=.${host}`])
    document.cookie = `${COOKIE}=${value}; expires=${expires}; path=/${domain}`
}

/** The language into which the widget translates the page; "en" when it does not. */
function readGoogTrans(): string {
  const value = document.cookie.match(/(?:^|;\s*)googtrans=([^;]*)/)?.[1] ?? ''
  try {
    return decodeURIComponent(value).match(/^\/[^/]+\/([^/;\s]+)/)?.[1] ?? 'en'
  } catch {
    return 'en'
  }
}

function widgetAddress(): string | null {
  try {
    const address = new URL(deployment.pageTranslationScript)
    address.searchParams.set('cb', CALLBACK)
    return address.protocol === 'https:' ? address.href : null
  } catch {
    return null
  }
}

/** Only the widget needs it: without one, a reload would cost the officer what is typed and change nothing. */
function reloadForWidget() {
  if (widgetAddress()) location.reload()
}

function resetTranslation() {
  setCookie('')
  writeText(LANG_KEY, 'en')
  if (location.hash.includes(COOKIE))
    history.replaceState(history.state, '', location.pathname + location.search)
  reloadForWidget()
}

function translateTo(lang: string) {
  const code = widgetCodeOf(lang)
  if (!code || code === 'en') return resetTranslation()
  setCookie(`/en/${code}`)
  writeText(LANG_KEY, lang)
  reloadForWidget()
}

/** Devices may still carry the choice of an earlier build. */
function cleanOnce() {
  if (readText(CLEANED_KEY) || !writeText(CLEANED_KEY, '1')) return
  setCookie('')
  writeText(LANG_KEY, 'en')
}

function createWidget() {
  try {
    const { TranslateElement } = globalThis.google!.translate
    const layout = TranslateElement.InlineLayout.SIMPLE
    const options = { pageLanguage: 'en', includedLanguages: WIDGET_LANGS, layout, autoDisplay: false }
    globalThis.__POE_GT_READY = Boolean(new TranslateElement(options, HOST_ID))
  } catch (error) {
    console.debug('[gt] init failed:', (error as Error).message)
  }
}

/** The widget reads the whole page, so it comes only where the deployment names it and only when it is used. */
function loadWidget() {
  const address = widgetAddress()
  if (!address || readGoogTrans() === 'en') return
  if (!document.getElementById(HOST_ID)) {
    const host = document.createElement('div')
    host.id = HOST_ID
    host.setAttribute('aria-hidden', 'true')
    document.body.append(host)
  }
  globalThis[CALLBACK] = createWidget
  const script = document.createElement('script')
  script.src = address
  script.async = true
  script.referrerPolicy = 'no-referrer'
  document.head.append(script)
}

/** Called first of all by the start-up. */
export function installPageTranslation(): void {
  cleanOnce()
  globalThis.__POE_TRANSLATE_TO__ = translateTo
  globalThis.__POE_RESET_TRANSLATE__ = resetTranslation
  globalThis.__POE_GET_CURRENT_LANG__ = readGoogTrans
  loadWidget()
}
