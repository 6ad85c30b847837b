import { signal } from '@/core/signal'

export interface ScreenDiagnosticEvent {
  code: `SCREEN_${string}`
  identity: object
  kind: 'screen-send' | 'screen-receive'
  failed: boolean
}

const listeners = signal<[event: ScreenDiagnosticEvent]>()

/** How the links of shown screens get on, for the cabin's journal. */
export const onScreenDiagnostic = listeners.subscribe

export function tellScreenEvent(event: ScreenDiagnosticEvent): void {
  listeners.tell(event)
}
