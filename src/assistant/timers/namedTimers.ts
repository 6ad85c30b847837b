import {
  accountKey,
  hasControlCharacter,
  isRecordId,
  readRecords,
  type RecordList,
  writeRecords,
} from '@/assistant/storedRecords'
import { stopTimerSound, unlockTimerAudio } from '@/assistant/timers/timerSignal'
import { TIMER_MAX_SECONDS, TIMER_NAME_MAX } from '@/assistant/commands/limits'
import { makeId } from '@/core/ids'
import { observableStore } from '@/core/observableStore'
import { signal } from '@/core/signal'

const TIMER_STORAGE_PREFIX = 'tremzor.tre.timers.v1:'
const TIMER_MAX_COUNT = 8
const TIMER_STORE_MAX_CHARS = 4096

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

const isPositiveSafeInteger = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

const isValidTimerName = (name: unknown): name is string =>
  typeof name === 'string' && name.length <= TIMER_NAME_MAX && !hasControlCharacter(name)

const TIMERS: RecordList<NamedTimer> = {
  name: 'timers',
  maxLength: TIMER_STORE_MAX_CHARS,
  maxCount: TIMER_MAX_COUNT,
  read({ id, name, kind, deadline, remainingMs }) {
    if (!isValidTimerName(name)) return null
    if (kind === 'paused') {
      const fits = isPositiveSafeInteger(remainingMs) && remainingMs <= TIMER_MAX_SECONDS * 1000
      return fits ? { id, name, kind, remainingMs } : null
    }
    const runs = (kind === 'running' || kind === 'due') && isPositiveSafeInteger(deadline)
    return runs ? { id, name, kind, deadline } : null
  },
}

/** Null for what is no person's address; whoever isn't signed in has the device's own list. */
export const timerStorageKey = (jid: string | null): string | null =>
  jid === null ? `${TIMER_STORAGE_PREFIX}guest` : accountKey(TIMER_STORAGE_PREFIX, jid)

export const readTimers = (key: string): NamedTimer[] | null => readRecords(key, TIMERS)
export const writeTimers = (key: string, timers: readonly NamedTimer[]): boolean => writeRecords(key, TIMERS, timers)

/** All windows of the account change its list one after the other. */
export async function withTimerLock<T>(key: string, work: () => T): Promise<T> {
  const locks: LockManager | undefined = navigator.locks
  return locks ? locks.request(key, () => work()) : work()
}

const changeListeners = signal<[key: string]>()

/** Told after this window's changes, of which storage events only tell the others. */
export const onTimersChange = changeListeners.subscribe

type Failure = Extract<TimerResult, { ok: false }>['reason']
const failed = (reason: Failure): TimerResult => ({ ok: false, reason })

async function updateTimers(
  key: string,
  change: (timers: readonly NamedTimer[]) => readonly NamedTimer[] | Failure,
): Promise<TimerResult> {
  try {
    return await withTimerLock(key, () => {
      const timers = readTimers(key)
      if (!timers) return failed('unavailable')
      const changed = change(timers)
      if (typeof changed === 'string') return failed(changed)
      return writeTimers(key, changed) ? { ok: true } : failed('unavailable')
    })
  } catch {
    return failed('unavailable')
  } finally {
    changeListeners.tell(key)
  }
}

async function addTimer(jid: string | null, seconds: number, givenName: string): Promise<TimerResult> {
  const key = timerStorageKey(jid)
  const name = givenName.trim().normalize()
  const lasts = isPositiveSafeInteger(seconds) && seconds <= TIMER_MAX_SECONDS
  if (!key || !lasts || !isValidTimerName(name)) return failed('invalid')
  return updateTimers(key, (timers) => {
    const gone = timers.length < TIMER_MAX_COUNT ? undefined : timers.find(({ kind }) => kind === 'due')
    if (timers.length >= TIMER_MAX_COUNT && !gone) return 'limit'
    const timer: NamedTimer = { id: makeId('tre-timer-'), name, kind: 'running', deadline: Date.now() + seconds * 1000 }
    return [...timers.filter((other) => other !== gone), timer]
  })
}

/** What becomes of a timer: null when it goes, nothing when its state doesn't allow the change. */
function changed(timer: NamedTimer, change: TimerChange): NamedTimer | null | undefined {
  const { id, name, kind } = timer
  const now = Date.now()
  if (change === 'cancel') return kind === 'due' ? undefined : null
  if (change === 'dismiss') return kind === 'due' ? null : undefined
  if (change === 'resume')
    return kind === 'paused' ? { id, name, kind: 'running', deadline: now + timer.remainingMs } : undefined
  if (kind !== 'running' || timer.deadline <= now) return undefined
  return { id, name, kind: 'paused', remainingMs: Math.min(timer.deadline - now, TIMER_MAX_SECONDS * 1000) }
}

async function changeTimer(jid: string | null, id: string, change: TimerChange): Promise<TimerResult> {
  const key = timerStorageKey(jid)
  if (!key || !isRecordId(id)) return failed('invalid')
  return updateTimers(key, (timers) => {
    const timer = timers.find((other) => other.id === id)
    const next = timer && changed(timer, change)
    if (next === undefined) return 'changed'
    return timers.flatMap((other) => (other !== timer ? [other] : next ? [next] : []))
  })
}

/** In a press, so that the signal may sound later. The unlocking may never answer: the timer doesn't wait for it. */
export function startNamedTimer(jid: string | null, seconds: number, name: string): Promise<TimerResult> {
  void unlockTimerAudio()
  return addTimer(jid, seconds, name)
}

export function changeNamedTimer(jid: string | null, id: string, change: TimerChange): Promise<TimerResult> {
  if (change === 'resume') void unlockTimerAudio()
  if (change === 'dismiss') stopTimerSound()
  return changeTimer(jid, id, change)
}
