import { useWhileShown } from '@/ui/useWhileShown'

/** Loads when the screen is entered and again and again while somebody looks at it, with or without a network. */
export function useAutoRefresh(load: () => unknown, everyMs = 30_000): void {
  useWhileShown(() => {
    void load()
    const timer = setInterval(() => {
      if (document.visibilityState !== 'hidden') void load()
    }, everyMs)
    return () => clearInterval(timer)
  })
}
