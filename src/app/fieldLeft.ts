const FIELDS =
  'select, textarea, [contenteditable], input:not([type="checkbox"], [type="radio"], [type="button"])'
const LOOK_EVERY_MS = 500

const isBusy = () => document.hidden || document.activeElement?.matches(FIELDS)

/**
 * Waits until somebody sees the page and nobody types: a dialog takes the focus, and what is typed on goes nowhere. Two
 * looks, since whoever has just left a field presses what he left it for.
 */
export async function fieldLeft(): Promise<void> {
  for (let looks = 0; looks < 2; looks = isBusy() ? 0 : looks + 1)
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS))
}
