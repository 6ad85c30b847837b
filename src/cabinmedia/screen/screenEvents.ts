export interface ScreenDiagnosticEvent {
  code: `SCREEN_${string}`
  identity: object
  kind: 'screen-send' | 'screen-receive'
  failed: boolean
}

const listeners = new Set<(event: ScreenDiagnosticEvent) => void>()

/** How the links of shown screens get on, for the cabin's journal. */
export function onScreenDiagnostic(listener: (event: ScreenDiagnosticEvent) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function tellScreenEvent(event: ScreenDiagnosticEvent): void {
  for (const listener of listeners)
    try {
      listener(event)
    } catch {
      // The journal's trouble isn't the screen's.
    }
}
