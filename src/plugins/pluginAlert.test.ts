// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { explainFailure, isRealPluginFailure, pluginAlert } from './pluginAlert'

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses has to be hoisted as well.
 */
const dialogs = vi.hoisted(() => ({ shown: [] as HTMLElement[] }))
vi.mock('@ionic/vue', () => ({
  alertController: {
    create: async () => {
      const dialog = document.createElement('div')
      // Offers the empty message element of a real alert; a presented dialog is kept so that the
      // case can read what was put into it.
      dialog.innerHTML = '<div class="alert-message"></div>'
      return Object.assign(dialog, { present: async () => void dialogs.shown.push(dialog) })
    },
  },
}))

// Some codes are chosen to trip simple code: `$&` has a special meaning in a replacement string
// and must come out literally, and 'constructor' exists on every plain object, so a careless table
// lookup would find it.
it.each([
  ['orchestrator-error:no $& memory', true, /error: no \$& memory\. Please report this\.$/],
  ['process-error', true, /during processing\.$/],
  ['camera-not-available:rear', true, /back-facing camera\.$/],
  ['photo-cancelled', false, /^photo-cancelled$/],
  ['odd:detail', false, /^odd — detail$/],
  ['constructor', false, /^constructor$/],
  ['', false, /^Unknown error$/],
])('explains %j', (code, isReal, text) => {
  expect(isRealPluginFailure(code)).toBe(isReal)
  expect(explainFailure(code)).toMatch(text)
})

it('shows whatever an error says as plain text', async () => {
  await pluginAlert('Passport Scanner', 'handler-error:<img src=x onerror=alert(1)>', '<b>Try again</b>')
  const dialog = dialogs.shown[0]!
  // Markup in either the error code or the advice must create no elements; the same text has to
  // reappear unchanged as text content.
  expect(dialog.querySelector('img, b')).toBeNull()
  expect(dialog.querySelector('strong')?.textContent).toBe('<b>Try again</b>')
  expect(dialog.querySelector('code')?.textContent).toBe('handler-error:<img src=x onerror=alert(1)>')
  expect(dialog.textContent).toContain('Feature: Passport Scanner')
})
