// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { createApp, h, nextTick, reactive, type FunctionalComponent } from 'vue'
import type { CaseOutcome } from '@/records/caseFile'
import { useExclusive } from '../useExclusive'
import OutcomeSheet from './OutcomeSheet.vue'

vi.mock('@/access/session', () => ({ readSignedInUser: () => ({ id: 2 }) }))
vi.mock('./FormSheet.vue', () => {
  const Sheet: FunctionalComponent = (_, { slots, attrs }) => [
    slots.default!(),
    h('button', { id: 'save', onClick: attrs.onSubmit }),
  ]
  return { default: Object.assign(Sheet, { inheritAttrs: false }) }
})

it('an outcome that contradicts one recorded unseen is refused once, and stays typed, also for who has left', async () => {
  const colleague = { case_classification: 'CONFIRMED', notes: 'PCR twice' }
  const seen: unknown[] = []
  const alert = reactive({
    id: 7,
    caseFile: { alert: { id: 7 } },
    outcome: null as CaseOutcome | null,
    async recordOutcome(filled: CaseOutcome, { file }: { file: { case_outcome: unknown } }) {
      seen.push(file.case_outcome)
      for (const shown of [filled, colleague]) {
        alert.outcome = shown
        await nextTick()
      }
      return { ok: false }
    },
  })
  const open = () => {
    const app = createApp(OutcomeSheet, { alert, exclusive: useExclusive(), open: true } as never)
    const page = document.createElement('div')
    app.mount(page)
    return { app, notes: page.querySelector('textarea')!, save: page.querySelector<HTMLElement>('#save')! }
  }
  const settle = () => new Promise((done) => setTimeout(done))

  const { app, notes, save } = open()
  notes.value = 'Sample 17'
  notes.dispatchEvent(new Event('input'))
  alert.outcome = colleague
  await settle()
  save.click()
  await settle()
  expect(notes.value).toBe('Sample 17')
  save.click()
  app.unmount()
  await settle()
  expect(seen).toEqual([null, colleague])
  const again = open()
  await settle()
  expect(again.notes.value).toBe('Sample 17')
})
