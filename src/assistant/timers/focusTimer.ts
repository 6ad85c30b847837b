import { observableStore } from '@/core/observableStore'

export type FocusTimer =
  | { kind: 'idle' }
  | { kind: 'running'; phase: 'focus' | 'snooze'; deadline: number }
  | { kind: 'due' }

export const focusTimerStore = observableStore((): { timer: FocusTimer } => ({ timer: { kind: 'idle' } }))

/** False when one is active already. */
export const startFocusTimer = (_minutes: number): boolean => false
export function cancelFocusTimer(): void {}
export function snoozeFocusBreak(): void {}
/** A timer whose time has passed becomes due now. */
export function armFocusTimer(): void {}
