import type { ComponentType } from 'react'
import { observableStore } from '@/core/observableStore'

/** The window of one-to-one calls, once it has come. */
export const useCallWindow = observableStore<{ Window: ComponentType | null }>(() => ({ Window: null }))

/** Brings the window along with the engine: a call may ring before anybody opens anything. */
export async function loadCallWindow(): Promise<void> {
  const { CallWindow, followCall } = await import('@/callui/window/CallWindow')
  if (useCallWindow.getState().Window) return
  followCall()
  useCallWindow.setState({ Window: CallWindow })
}
