import { ref, watch, type Ref } from 'vue'
import type { AlertWriteResult } from '@/frames/alerts/alertWrite'
import type { CaseFile } from '@/records/caseFile'
import type { Exclusive } from '../useExclusive'

/**
 * A form that goes once the server has taken it, or the queue. Refused, it stays as it was typed; and so does what
 * was typed into it while it was being sent.
 */
export function useSheetForm<Form extends object>(
  open: Ref<boolean>,
  exclusive: Exclusive,
  emptyForm: () => Form,
  caseFile: () => CaseFile | null = () => null,
) {
  const form = ref(emptyForm()) as Ref<Form>
  /** The alert as it was before the sheet covered it: what others do to it meanwhile, nobody sees. */
  let file = caseFile()
  const look = () => void (file = caseFile())
  watch(open, look)

  async function submit(
    send: (filled: Form, seen: { file: CaseFile | null }) => Promise<AlertWriteResult>,
  ): Promise<void> {
    const sent = { ...form.value }
    const result = await exclusive.run(() => send(sent, { file }))
    // Refused, the officer has been told of it.
    look()
    if (!result?.ok || JSON.stringify(sent) !== JSON.stringify(form.value)) return
    open.value = false
    form.value = emptyForm()
  }
  return { form, submit }
}
