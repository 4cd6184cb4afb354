import { nextTick, watch, type Ref } from 'vue'

/** So much of the page at least shows the content of a newly chosen tab. */
const LEAST_SHARE = 0.25

/** A newly chosen tab is read from its beginning, however far down the one before was read. */
export function useReadFromStart(tab: Ref<string>, panel: Readonly<Ref<HTMLElement | null>>): void {
  watch(tab, async () => {
    await nextTick()
    const content = panel.value
    const tabs = content && document.querySelector(`[aria-controls="${content.id}"]`)
    if (!tabs) return
    const { top } = content.getBoundingClientRect()
    const isPast = top < tabs.getBoundingClientRect().bottom
    // With large text the tabs may stand at the lower edge, and their content out of sight.
    const page = content.closest('ion-content')?.getBoundingClientRect()
    const isBeneath = page !== undefined && page.bottom - top < page.height * LEAST_SHARE
    if (isPast || isBeneath) content.scrollIntoView({ block: 'start' })
  })
}
