import { watch } from 'vue'
import { useWhileShown } from '@/ui/useWhileShown'
import { useOnline } from './useOnline'

/**
 * Asks the server again and again, but only while somebody can see the answer: not while the page is hidden,
 * another screen lies on top or the device is offline. Whoever comes back to old news gets new ones at once.
 * `atOnce` asks when the screen is entered, too.
 */
export function pollWhileShown(
  load: () => unknown,
  everyMs: number,
  { atOnce = false }: { atOnce?: boolean } = {},
): void {
  const online = useOnline()
  useWhileShown(() => {
    let askedAt = atOnce ? 0 : Date.now()
    const ask = () => {
      if (!online.value || document.visibilityState === 'hidden') return
      askedAt = Date.now()
      void load()
    }
    const askIfOld = () => {
      if (Date.now() - askedAt >= everyMs) ask()
    }
    if (atOnce) ask()
    const timer = setInterval(ask, everyMs)
    const unwatch = watch(online, ask)
    document.addEventListener('visibilitychange', askIfOld)
    return () => {
      clearInterval(timer)
      unwatch()
      document.removeEventListener('visibilitychange', askIfOld)
    }
  })
}

/** For a screen that does not look again by itself: hours may have passed when the phone is taken up. */
export function onSight(follow: () => unknown): void {
  useWhileShown(() => {
    const look = () => void (document.visibilityState === 'hidden' || follow())
    document.addEventListener('visibilitychange', look)
    return () => document.removeEventListener('visibilitychange', look)
  })
}
