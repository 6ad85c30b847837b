/** Browsers give no sound before a press: the next one wakes the context. The answer ends the waiting. */
export function resumeOnGesture(context: BaseAudioContext & { resume(): Promise<void> }): () => void {
  const waiting = new AbortController()
  let isAsking = false
  const wake = ({ isTrusted }: Event) => {
    if (!isTrusted || isAsking || context.state === 'running' || context.state === 'closed') return
    isAsking = true
    context
      .resume()
      .catch(() => {}) // the next press asks again
      .finally(() => (isAsking = false))
  }
  for (const gesture of ['click', 'keydown'])
    window.addEventListener(gesture, wake, { capture: true, signal: waiting.signal })
  return () => waiting.abort()
}
