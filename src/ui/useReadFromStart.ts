import { nextTick, watch, type Ref } from 'vue'

/** A newly chosen tab is read from its beginning, however far down the one before was read. */
export function useReadFromStart(tab: Ref<string>, panel: Readonly<Ref<HTMLElement | null>>): void {
  watch(tab, async () => {
    await nextTick()
    const content = panel.value
    const tabs = content && document.querySelector(`[aria-controls="${content.id}"]`)
    if (!tabs) return
    const isPast = content.getBoundingClientRect().top < tabs.getBoundingClientRect().bottom
    if (isPast) content.scrollIntoView({ block: 'start' })
  })
}
