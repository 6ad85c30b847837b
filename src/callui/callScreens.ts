import type { ComponentType } from 'react'
import { observableStore } from '@/core/observableStore'

/** The screens of calls, once they have come. */
export const useCallScreens = observableStore<{
  /** `locked`: over a locked phone. */
  Window: ComponentType<{ locked?: boolean }> | null
  GroupCall: ComponentType | null
}>(() => ({ Window: null, GroupCall: null }))

/** Brings the window along with the engine: a call may ring before anybody opens anything. */
export async function loadCallWindow(): Promise<void> {
  const { CallWindow, followCall } = await import('@/callui/window/CallWindow')
  if (useCallScreens.getState().Window) return
  followCall()
  useCallScreens.setState({ Window: CallWindow })
}
