import { FOCUS_MAX_MINUTES, FOCUS_MIN_MINUTES } from '@/assistant/commands/limits'
import { observableStore } from '@/core/observableStore'

const FOCUS_SNOOZE_MINUTES = 5
const MINUTE_MS = 60_000

type FocusTimer = { kind: 'idle' } | { kind: 'running'; phase: 'focus' | 'snooze'; deadline: number } | { kind: 'due' }

/** Of this window alone, until it reloads. */
export const focusTimerStore = observableStore((): { timer: FocusTimer } => ({ timer: { kind: 'idle' } }))

let timeout: ReturnType<typeof setTimeout> | undefined

function run(phase: 'focus' | 'snooze', minutes: number): void {
  focusTimerStore.setState({ timer: { kind: 'running', phase, deadline: Date.now() + minutes * MINUTE_MS } })
  armFocusTimer()
}

export const isFocusLength = (minutes: unknown): minutes is number =>
  Number.isInteger(minutes) && (minutes as number) >= FOCUS_MIN_MINUTES && (minutes as number) <= FOCUS_MAX_MINUTES

/** False when one is active already. */
export function startFocusTimer(minutes: number): boolean {
  if (!isFocusLength(minutes) || focusTimerStore.getState().timer.kind !== 'idle') return false
  run('focus', minutes)
  return true
}

export function cancelFocusTimer(): void {
  clearTimeout(timeout)
  focusTimerStore.setState({ timer: { kind: 'idle' } })
}

export function snoozeFocusBreak(): void {
  if (focusTimerStore.getState().timer.kind === 'due') run('snooze', FOCUS_SNOOZE_MINUTES)
}

/** A timer whose time has passed becomes due now. */
export function armFocusTimer(): void {
  clearTimeout(timeout)
  const { timer } = focusTimerStore.getState()
  if (timer.kind !== 'running') return
  const left = timer.deadline - Date.now()
  if (left <= 0) focusTimerStore.setState({ timer: { kind: 'due' } })
  else timeout = setTimeout(armFocusTimer, Math.min(left, FOCUS_MAX_MINUTES * MINUTE_MS))
}
