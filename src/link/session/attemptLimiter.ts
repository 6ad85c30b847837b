import { bareJid } from '@/core/jid'
import { setFields } from '@/core/setFields'

/** Wrong passwords of one contact that shut him out for a while, longer each time. */
export const PIN_FAILS_PER_LEVEL = 5
const PIN_LOCK_STEPS_MS = [30_000, 2 * 60_000, 10 * 60_000]
/** Wrong passwords of anybody within the window that shut everybody out. */
const HOST_PIN_FAILS = 20
const HOST_PIN_WINDOW_MS = 10 * 60_000
const HOST_PIN_LOCK_MS = 10 * 60_000
const PIN_ROWS_MAX = 256
const PIN_ROW_STALE_MS = 60 * 60_000

interface Row {
  /** Since the last lock. */
  fails: number
  level: number
  /** End of the lock. */
  until: number
  last: number
}

/** Who may try a computer password, and when. Times are those of the device's clock, in ms. */
export class PinAttemptLimiter {
  /** Who failed last is last. */
  private readonly rows = new Map<string, Row>()
  private hostFails: number[] = []
  private hostUntil = 0

  get size(): number {
    return this.rows.size
  }

  hostWait(now: number): number {
    return Math.max(0, this.hostUntil - now)
  }

  /** How long the contact has to wait; 0 when he may try. */
  wait(jid: string, now: number): number {
    return Math.max((this.row(jid, now)?.until ?? 0) - now, this.hostWait(now), 0)
  }

  /** Notes a wrong password, and answers how long the lock is that it began. */
  fail(jid: string, now: number): number {
    const key = bareJid(jid)
    const row = this.row(key, now) ?? { fails: 0, level: 0, until: 0, last: 0 }
    row.fails++
    row.last = now
    this.rows.delete(key)
    this.rows.set(key, row)
    this.sweep(now)
    const hostLock = this.noteHostFail(now)
    if (row.fails < PIN_FAILS_PER_LEVEL) return hostLock
    const lock = PIN_LOCK_STEPS_MS[Math.min(row.level, PIN_LOCK_STEPS_MS.length - 1)]!
    setFields(row, { fails: 0, level: row.level + 1, until: now + lock })
    return Math.max(lock, hostLock)
  }

  /** The right password: everything before is forgiven. */
  pass(jid: string): void {
    this.rows.delete(bareJid(jid))
  }

  private noteHostFail(now: number): number {
    this.hostFails = [...this.hostFails.filter((at) => now - at < HOST_PIN_WINDOW_MS), now]
    if (this.hostFails.length < HOST_PIN_FAILS) return 0
    this.hostFails = []
    this.hostUntil = now + HOST_PIN_LOCK_MS
    return HOST_PIN_LOCK_MS
  }

  private row(jid: string, now: number): Row | undefined {
    const key = bareJid(jid)
    const row = this.rows.get(key)
    if (!row || !isStale(row, now)) return row
    this.rows.delete(key)
    return undefined
  }

  private sweep(now: number): void {
    for (const [key, row] of this.rows) if (isStale(row, now)) this.rows.delete(key)
    for (const key of this.rows.keys()) {
      if (this.rows.size <= PIN_ROWS_MAX) break
      this.rows.delete(key)
    }
  }
}

const isStale = ({ until, last }: Row, now: number): boolean =>
  until <= now && now - Math.max(last, until) > PIN_ROW_STALE_MS

/** A restart of the program clears it. */
export const pinAttemptLimiter = new PinAttemptLimiter()

export const formatLinkWait = (ms: number): string =>
  ms < 60_000 ? `${Math.round(ms / 1000)} с` : `${Math.round(ms / 60_000)} мин`
