const DEAF_MS = 500

/** What has just come to lie under the finger takes no tap for a moment: that was aimed at something else. */
export function deafen(element: Element | null): void {
  element?.animate?.({ pointerEvents: ['none', 'none'] }, DEAF_MS)
}
