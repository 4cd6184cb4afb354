// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { installPageTranslation } from './pageTranslation'

/**
 * Mock factories run before the imports, so the object they return must be hoisted too. Tests
 * change its address in place.
 */
const settings = vi.hoisted(() => ({ pageTranslationScript: '' }))
vi.mock('@/core/deployment', () => ({ deployment: settings }))

const widgetScript = () => document.querySelector<HTMLScriptElement>('script[src*="widget"]')
const reload = vi.fn()
const { happyDOM } = window as unknown as { happyDOM: { settings: Record<string, unknown> } }
// Lets an appended script count as loaded although nothing is fetched.
happyDOM.settings.handleDisabledFileLoadingAsSuccess = true

beforeEach(() => {
  reload.mockClear()
  vi.spyOn(location, 'reload').mockImplementation(reload)
  localStorage.clear()
  // With this marker set, installing skips its one-time clearing, which would otherwise wipe the
  // cookie that a test has just written.
  localStorage.setItem('poe_translate_v8_clean', '1')
  document.cookie = 'googtrans=; expires=Thu, 01 Jan 1970 00:00:00 GMT; path=/'
  document.head.innerHTML = ''
  settings.pageTranslationScript = ''
})

// Each row gives the argument, the language then read from the cookie and the stored one. For 'zh'
// the cookie holds the widget's 'zh-CN' while storage keeps 'zh'; an empty argument resets to
// English.
it.each([
  ['fr', 'fr', 'fr'],
  ['zh', 'zh-CN', 'zh'],
  ['xx', 'xx', 'xx'],
  ['en', 'en', 'en'],
  ['', 'en', 'en'],
])('switches the page to %j by a reload', (lang, current, stored) => {
  settings.pageTranslationScript = 'https://widget.test/element.js'
  installPageTranslation()
  // Starting from Portuguese shows that the reset rows really clear the cookie.
  document.cookie = 'googtrans=/en/pt; path=/'
  globalThis.__POE_TRANSLATE_TO__!(lang)
  expect(globalThis.__POE_GET_CURRENT_LANG__!()).toBe(current)
  expect(localStorage.getItem('qb_poe_lang_v1')).toBe(stored)
  expect(reload).toHaveBeenCalledOnce()
})

it('does not reload a page that no widget translates', () => {
  installPageTranslation()
  globalThis.__POE_TRANSLATE_TO__!('fr')
  globalThis.__POE_TRANSLATE_TO__!('en')
  expect(reload).not.toHaveBeenCalled()
})

// The first install finds no marker, clears the cookie and sets the marker; the second therefore
// leaves the new cookie alone.
it('drops the choice of an earlier build once', () => {
  localStorage.clear()
  document.cookie = 'googtrans=/en/pt; path=/'
  installPageTranslation()
  expect(globalThis.__POE_GET_CURRENT_LANG__!()).toBe('en')

  document.cookie = 'googtrans=/en/pt; path=/'
  installPageTranslation()
  expect(globalThis.__POE_GET_CURRENT_LANG__!()).toBe('pt')
})

// Loading takes both an https address and a cookie that names a language other than English.
it.each([
  ['https://widget.test/element.js', '/en/fr', true],
  ['https://widget.test/element.js', '', false],
  ['http://widget.test/element.js', '/en/fr', false],
  ['', '/en/fr', false],
])('with the script at %j and the cookie %j loads the widget: %j', (address, cookie, loaded) => {
  settings.pageTranslationScript = address
  document.cookie = `googtrans=${cookie}; path=/`
  installPageTranslation()
  expect(widgetScript()?.src ?? null).toBe(loaded ? `${address}?cb=googleTranslateElementInit` : null)
})
