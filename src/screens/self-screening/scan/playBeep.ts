const TONES = { good: { hertz: 880, ms: 120 }, bad: { hertz: 240, ms: 220 } }
const VOLUME = 0.05

/** A high tone for a good pass, a low one for any other. A phone that cannot play it stays silent. */
export function playBeep(isGood: boolean): void {
  try {
    const { hertz, ms } = isGood ? TONES.good : TONES.bad
    const context = new AudioContext()
    const tone = context.createOscillator()
    const volume = context.createGain()
    tone.frequency.value = hertz
    volume.gain.value = VOLUME
    tone.connect(volume).connect(context.destination)
    tone.start()
    setTimeout(() => {
      tone.stop()
      void context.close().catch(() => {})
    }, ms)
  } catch {
    // The verdict is on the screen.
  }
}
