import { signal } from '@/core/signal'

let sending = false
let stop: (() => unknown) | undefined
const listeners = signal()

/** Whether this device sends its computer's sound into a cabin. */
export const isTresicSource = (): boolean => sending

export function setTresicSource(on: boolean): void {
  if (sending === on) return
  sending = on
  listeners.tell()
}

export const onTresicSource = listeners.subscribe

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
