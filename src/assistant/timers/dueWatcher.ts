import {
  onTimersChange,
  readTimers,
  timersStore,
  timerStorageKey,
  withTimerLock,
  writeTimers,
} from '@/assistant/timers/namedTimers'
import type { NamedTimer } from '@/assistant/timers/namedTimers'
import { nextTask } from '@/core/nextTask'

/** The longest sleep, and how long a refused write waits for its next try. */
const TIMER_WATCH_MAX_MS = 60_000
/** How long a window without sound leaves a timer to one that has it. */
const TIMER_RING_GRACE_MS = 1000

let stopWatching: (() => void) | undefined

/**
 * Marks the account's timers due when their time has passed, and calls `ring` with them once, in one of the windows.
 * A window has one watcher: a new one ends the former. The answer ends this one.
 */
export function watchTimers(
  jid: string | null,
  ring: (due: readonly NamedTimer[]) => void,
  canRing: () => boolean = () => true,
): () => void {
  stopWatching?.()
  const key = timerStorageKey(jid)
  if (!key) return () => {}

  let stopped = false
  let marking = false
  let retryAt = 0
  let sleep = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const wakeUp = () => {
    sleep++
    clearTimeout(timer)
  }
  /** Timers that start each other run once a minute in a window long out of sight, so each begins in its own task. */
  const sleepUntil = (time: number, then: () => void) => {
    wakeUp()
    const mine = sleep
    void nextTask().then(() => {
      if (mine === sleep) timer = setTimeout(then, Math.max(0, time - Date.now()))
    })
  }

  function refresh(): void {
    wakeUp()
    if (stopped) return
    const timers = readTimers(key!)
    timersStore.setState({ timers: timers ?? [], available: timers !== null })
    if (!timers || marking) return
    const deadlines = timers.flatMap((each) => (each.kind === 'running' ? [each.deadline] : []))
    if (deadlines.length === 0) return
    const earliest = Math.min(...deadlines)
    const due = Math.max(earliest, retryAt)
    const decide = () => {
      const now = Date.now()
      if (now < due) refresh()
      else if (canRing() || now >= earliest + TIMER_RING_GRACE_MS) void markDue()
      else sleepUntil(earliest + TIMER_RING_GRACE_MS, decide)
    }
    sleepUntil(Math.min(due, Date.now() + TIMER_WATCH_MAX_MS), decide)
  }

  /** Another window may have been faster: then nothing rings here. */
  function takeDue(): NamedTimer[] {
    const now = Date.now()
    const timers = stopped ? null : readTimers(key!)
    const due: NamedTimer[] = []
    const marked = timers?.map((each): NamedTimer => {
      if (each.kind !== 'running' || each.deadline > now) return each
      const over: NamedTimer = { ...each, kind: 'due' }
      due.push(over)
      return over
    })
    if (!marked || due.length === 0) return []
    if (writeTimers(key!, marked)) return due
    retryAt = now + TIMER_WATCH_MAX_MS
    return []
  }

  async function markDue(): Promise<void> {
    marking = true
    const due = await withTimerLock(key!, takeDue).catch(() => {
      retryAt = Date.now() + TIMER_WATCH_MAX_MS
      return []
    })
    marking = false
    refresh()
    if (!stopped && due.length > 0) ring(due)
  }

  const leave = new AbortController()
  const { signal } = leave
  document.addEventListener('visibilitychange', refresh, { signal })
  window.addEventListener('focus', refresh, { signal })
  window.addEventListener('pageshow', refresh, { signal })
  const onStorage = (event: StorageEvent) => {
    if (event.key === null || event.key === key) refresh()
  }
  window.addEventListener('storage', onStorage, { signal })
  const unsubscribe = onTimersChange((changed) => {
    if (changed === key) refresh()
  })

  const stop = () => {
    if (stopped) return
    stopped = true
    wakeUp()
    leave.abort()
    unsubscribe()
    stopWatching = undefined
    timersStore.setState({ timers: [], available: false })
  }
  stopWatching = stop
  refresh()
  return stop
}
