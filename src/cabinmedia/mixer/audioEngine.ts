import { onUserGesture } from '@/cabinmedia/userGesture'

/** An audio context that wakes with the user's next press, where the browser holds it back. */
export interface AudioEngine {
  /** Also while it sleeps; null where there is none. */
  context(): AudioContext | null
  /** Null while it sleeps. */
  running(): AudioContext | null
  /** The next question begins a new one. */
  close(): void
}

export function audioEngine(onChange?: () => void): AudioEngine {
  let context: AudioContext | null = null
  let offGesture: (() => void) | undefined
  const stopWaiting = () => {
    offGesture?.()
    offGesture = undefined
  }

  function wake(sleeping: AudioContext): void {
    const resume = () => void sleeping.resume().catch(() => {})
    if (sleeping.state !== 'suspended') return
    resume()
    offGesture ??= onUserGesture(() => {
      stopWaiting()
      if (sleeping.state === 'suspended') resume()
    })
  }

  function open(): AudioContext | null {
    try {
      context ??= Object.assign(new AudioContext({ latencyHint: 'interactive' }), { onstatechange: onChange ?? null })
    } catch {
      return null
    }
    wake(context)
    return context
  }

  return {
    context: open,
    running() {
      const opened = open()
      return opened?.state === 'running' ? opened : null
    },
    close() {
      stopWaiting()
      if (!context) return
      context.onstatechange = null
      context.close().catch(() => {})
      context = null
    },
  }
}
