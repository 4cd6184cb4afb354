// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { createApp, h, nextTick, shallowRef, type App } from 'vue'
import SearchableSelect from './SearchableSelect.vue'

/**
 * Kept outside the tests so that `afterEach` can unmount it: listeners the component put on the
 * document must not reach the next test.
 */
let app: App | undefined
afterEach(() => {
  app?.unmount()
  document.body.replaceChildren()
})

/**
 * Plays the parent with a `v-model`: an update is recorded and written to `value`, which renders
 * the select again with the new choice. `events` keeps updates and changes in one list, so their
 * order can be checked too.
 */
function mountSelect(props: { options: object[]; [name: string]: unknown }, first: unknown = '') {
  const value = shallowRef(first)
  const events: [string, unknown][] = []
  app = createApp(() =>
    h(SearchableSelect as never, {
      ...props,
      modelValue: value.value,
      'onUpdate:modelValue': (next: unknown) => {
        events.push(['update', next])
        value.value = next
      },
      onChange: (next: unknown) => events.push(['change', next]),
    }),
  )
  app.mount(document.body.appendChild(document.createElement('div')))
  const trigger = document.querySelector<HTMLButtonElement>('.trigger')!
  // Reads the page anew at each call, since the rows change with the search.
  const rows = () => [...document.querySelectorAll('[role="option"] span')].map((row) => row.textContent)
  return {
    trigger,
    events,
    rows,
    async open() {
      trigger.click()
      await nextTick()
      await nextTick()
    },
    async press(...keys: string[]) {
      for (const key of keys) {
        // Looked up for each key, as the previous one may have rendered the panel again or closed
        // it; a key sent after closing would fail here.
        const field = document.querySelector('.panel input')!
        field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
        await nextTick()
      }
    },
    async search(text: string) {
      const field = document.querySelector<HTMLInputElement>('.panel input')!
      field.value = text
      field.dispatchEvent(new Event('input'))
      await nextTick()
    },
  }
}

/**
 * Four options of which two can be chosen: the separator and the disabled row both count as
 * headings.
 */
const COUNTRIES = [
  { code: '__sep__', name: '─────────────' },
  { code: 'KE', name: 'Kenya' },
  { code: 'XX', name: 'Token land', disabled: true },
  { code: 'TK', name: 'Tokelau' },
]
const byCode = { options: COUNTRIES, valueKey: 'code', labelKey: 'name' }

it('highlights and chooses the same row, headings skipped', async () => {
  const select = mountSelect(byCode)
  await select.open()
  // Has to end on Tokelau, the second row that can be chosen, so neither heading may hold the
  // highlight.
  await select.press('ArrowDown', 'ArrowDown')
  expect(document.querySelector('.focused')?.textContent).toContain('Tokelau')
  await select.press('Enter')
  expect(select.events).toEqual([
    ['update', 'TK'],
    ['change', 'TK'],
  ])
  expect(select.trigger.textContent).toContain('Tokelau')
})

it('finds labels and values in any case, never headings', async () => {
  const select = mountSelect(byCode)
  await select.open()
  expect(document.querySelector('.separator')?.textContent).toBe('All countries')
  // The spaces around the text are ignored. Tokelau matches through its label, and "Token land"
  // contains the same letters but stays out as a heading.
  await select.search('  KE ')
  expect(select.rows()).toEqual(['Kenya', 'Tokelau'])
  await select.search('kenya')
  await select.press('Enter')
  expect(select.events[0]).toEqual(['update', 'KE'])
})

it('compares values as text and hands back the own one', async () => {
  // The model holds the number 5 and the option the text '5'. They match, yet choosing the row
  // reports '5', the option's own value.
  const select = mountSelect({ options: [{ value: '5', label: 'Five' }] }, 5)
  expect(select.trigger.textContent).toContain('Five')
  await select.open()
  await select.press('ArrowDown', 'Enter')
  expect(select.events[0]).toEqual(['update', '5'])
})

it('hands back null from the row without a value', async () => {
  const select = mountSelect({ ...byCode, emptyValue: null, placeholder: 'None' }, 'KE')
  await select.open()
  document.querySelector<HTMLElement>('.row.none')!.click()
  expect(select.events[0]).toEqual(['update', null])
  // The event comes at once, but the trigger shows the new value only after the next render.
  await nextTick()
  expect(select.trigger.textContent).toContain('None')
})

it('closes its list, not the sheet around it, and on a press outside', async () => {
  const select = mountSelect(byCode)
  const sheetKeys = vi.fn<() => void>()
  // Stands for a sheet that listens on the document: Escape must be stopped before it bubbles up
  // to here.
  document.addEventListener('keydown', sheetKeys)
  await select.open()
  await select.press('Escape')
  expect(sheetKeys).not.toHaveBeenCalled()
  expect(select.trigger.getAttribute('aria-expanded')).toBe('false')
  expect(document.activeElement).toBe(select.trigger)

  await select.open()
  await select.search('ke')
  const clear = document.querySelector<HTMLElement>('.panel button')!
  // Tab is sent from a button in the panel, not from the search field, so the list has to close on
  // it there too.
  clear.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true }))
  await nextTick()
  expect(select.trigger.getAttribute('aria-expanded')).toBe('false')

  await select.open()
  document.body.click()
  await nextTick()
  expect(select.trigger.getAttribute('aria-expanded')).toBe('false')
})
