import { onScopeDispose, readonly, ref } from 'vue'

const wantsStillness = () => globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false

/** A figure that runs to its new value, fast at first. */
export function useAnimatedCounter(initial = 0, durationMs = 700) {
  const value = ref(initial)
  let target = initial
  let from = initial
  let begun = 0
  let frame: number | null = null

  function step(now: number): void {
    const progress = Math.min(1, Math.max(0, now - begun) / durationMs)
    value.value = Math.round(from + (target - from) * (1 - (1 - progress) ** 3))
    frame = progress < 1 ? requestAnimationFrame(step) : null
  }

  function set(next: number): void {
    if (next === target) return
    target = Number(next) || 0
    if (wantsStillness()) {
      value.value = target
      return
    }
    from = value.value
    begun = performance.now()
    frame ??= requestAnimationFrame(step)
  }

  onScopeDispose(() => {
    if (frame !== null) cancelAnimationFrame(frame)
  })
  return { value: readonly(value), set }
}
