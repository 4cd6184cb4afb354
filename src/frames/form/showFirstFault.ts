import { nextTick } from 'vue'

const CONTROL = 'input, select, textarea, button, [tabindex]'

/**
 * Brings the first control with a message into sight and gives it the focus, once the messages are drawn.
 * A folded section around it opens. Call it after a check has failed.
 */
export async function showFirstFault(form: Element | null | undefined): Promise<void> {
  await nextTick()
  const fault = form?.querySelector<HTMLElement>('[aria-invalid="true"]')
  if (!fault) return
  fault.closest('[hidden]')?.dispatchEvent(new Event('beforematch'))
  await nextTick()
  const control = fault.matches(CONTROL) ? fault : fault.querySelector<HTMLElement>(CONTROL)
  control?.focus({ preventScroll: true })
  // A group may be taller than the page.
  ;(control ?? fault).scrollIntoView({ block: 'center' })
}
