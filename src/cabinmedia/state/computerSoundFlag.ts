let sending = false
let stop: (() => unknown) | undefined
const listeners = new Set<() => void>()

/** Whether this device sends its computer's sound into a cabin. */
export const isTresicSource = (): boolean => sending

export function setTresicSource(on: boolean): void {
  if (sending === on) return
  sending = on
  for (const listener of listeners) listener()
}

export function onTresicSource(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** How the capture of a new source ends; that of the one before ends now. */
export function setTresicSourceStop(next: () => unknown): void {
  const previous = stop
  stop = undefined
  previous?.()
  stop = next
}

export function stopTresicSource(): void {
  const running = stop
  stop = undefined
  running?.()
  setTresicSource(false)
}
