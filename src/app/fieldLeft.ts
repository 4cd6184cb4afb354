const FIELDS =
  'select, textarea, [contenteditable], input:not([type="checkbox"], [type="radio"], [type="button"])'
const LOOK_EVERY_MS = 500

/**
 * Waits until nobody types and somebody sees the page: a dialog takes the focus, and what is typed on goes nowhere. Two
 * looks, since whoever has just left a field presses what he left it for; who takes the phone up has pressed nothing.
 */
export async function fieldLeft(): Promise<void> {
  for (let looks = 0; looks < 2; looks = document.activeElement?.matches(FIELDS) ? 0 : looks + 1)
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS))
  if (document.hidden)
    await new Promise((resolve) => document.addEventListener('visibilitychange', resolve, { once: true }))
}
