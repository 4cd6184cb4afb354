import { ref, type Ref } from 'vue'
import type { AlertWriteResult } from '@/frames/alerts/alertWrite'
import type { Exclusive } from '../useExclusive'

/**
 * A form that goes once the server has taken it, or the queue. Refused, it stays as it was typed; and so does what
 * was typed into it while it was being sent.
 */
export function useSheetForm<Form extends object>(
  open: Ref<boolean>,
  exclusive: Exclusive,
  emptyForm: () => Form,
) {
  const form = ref(emptyForm()) as Ref<Form>

  async function submit(send: (filled: Form) => Promise<AlertWriteResult>): Promise<void> {
    const sent = { ...form.value }
    const result = await exclusive.run(() => send(sent))
    if (!result?.ok || JSON.stringify(sent) !== JSON.stringify(form.value)) return
    open.value = false
    form.value = emptyForm()
  }
  return { form, submit }
}
