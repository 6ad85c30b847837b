/** Keeps the screen on until the signal ends, where the device can. The answer tells whether it does. */
export function holdScreenOn(signal: AbortSignal): () => boolean {
  let held = false
  const hold = async () => {
    if (document.hidden) return
    try {
      const lock = await navigator.wakeLock.request('screen')
      held = true
      const release = () => void lock.release().catch(() => {})
      if (signal.aborted) release()
      else signal.addEventListener('abort', release)
    } catch {
      held = false // not on a battery that runs low
    }
  }
  if ('wakeLock' in navigator) {
    document.addEventListener('visibilitychange', () => void hold(), { signal }) // a page that was hidden has lost its hold
    void hold()
  }
  return () => held
}
