import { nextTick, watch } from 'vue'
import { useRoute } from 'vue-router'
import { useWhileShown } from '@/ui/useWhileShown'

/**
 * Opens the record that the address names with `?open=`, once. Call the function that it gives when more
 * records have come: the one that is named may only be known then.
 */
export function useOpenFromAddress<Row>(
  find: (name: string) => Row | null | undefined | Promise<Row | null | undefined>,
  open: (row: Row) => unknown,
): () => Promise<void> {
  const route = useRoute()
  const named = () => String(route.query.open ?? '').trim()
  let opened = ''

  async function openNamed(): Promise<void> {
    const name = named()
    if (!name || name === opened) return
    await nextTick()
    const row = await find(name)
    if (!row || name === opened) return
    opened = name
    open(row)
  }

  useWhileShown(() => watch(named, openNamed, { immediate: true }))
  return openNamed
}
