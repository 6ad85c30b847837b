import { observableStore } from '@/core/observableStore'

export type NamedTimer = { id: string; name: string } & (
  | { kind: 'running' | 'due'; deadline: number }
  | { kind: 'paused'; remainingMs: number }
)

export type TimerResult = { ok: true } | { ok: false; reason: 'invalid' | 'limit' | 'changed' | 'unavailable' }
export type TimerChange = 'pause' | 'resume' | 'cancel' | 'dismiss'

/** What the window's watcher read last. */
export const timersStore = observableStore((): { timers: readonly NamedTimer[]; available: boolean } => ({
  timers: [],
  available: false,
}))

const unavailable = (): Promise<TimerResult> => Promise.resolve({ ok: false, reason: 'unavailable' })

/** In a press, so that the signal may sound later. */
export const startNamedTimer = (_jid: string | null, _seconds: number, _name: string): Promise<TimerResult> =>
  unavailable()

export const changeNamedTimer = (_jid: string | null, _id: string, _change: TimerChange): Promise<TimerResult> =>
  unavailable()
