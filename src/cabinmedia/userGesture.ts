/** Browsers let sound begin only after a press: runs at each one, whatever the screen does with it. */
export function onUserGesture(run: () => void): () => void {
  const ended = new AbortController()
  const listen = { capture: true, signal: ended.signal }
  const onEvent = ({ isTrusted }: Event) => isTrusted && run()
  window.addEventListener('pointerdown', onEvent, listen)
  window.addEventListener('keydown', onEvent, listen)
  return () => ended.abort()
}
