export const ATTEMPT_PAUSE_MS = 15_000
const FORGET_MS = 10 * 60_000
const MAX_TRACKED = 256
const MINUTE_MS = 60_000
const MAX_PER_PEER = 12
const MAX_IN_ALL = 48

interface Attempts {
  count: number
  lastAt: number
  expiresAt: number
}

/** Keeps two programs from asking each other without end, and strangers from putting load on this one. */
export class RecoveryRateLimiter {
  private readonly messages = new Map<string, Attempts>()
  /** Claims of the last minute. */
  private recent: { peer: string; at: number }[] = []

  private readonly attempts: number

  constructor(attempts = 3) {
    this.attempts = attempts
  }

  /** Counts an attempt for the message; false when there were too many. */
  claim(account: string, peer: string, messageId: string): boolean {
    const now = Date.now()
    for (const [key, { expiresAt }] of this.messages) if (expiresAt <= now) this.messages.delete(key)
    this.recent = this.recent.filter(({ at }) => now - at < MINUTE_MS)

    const person = JSON.stringify([account, peer])
    const key = JSON.stringify([account, peer, messageId])
    const known = this.messages.get(key)
    if (
      known ? known.count >= this.attempts || now - known.lastAt < ATTEMPT_PAUSE_MS : this.messages.size >= MAX_TRACKED
    )
      return false
    const ofPeer = this.recent.filter((claim) => claim.peer === person)
    if (ofPeer.length >= MAX_PER_PEER || this.recent.length >= MAX_IN_ALL) return false
    this.messages.set(key, { count: (known?.count ?? 0) + 1, lastAt: now, expiresAt: now + FORGET_MS })
    this.recent.push({ peer: person, at: now })
    return true
  }

  reset(): void {
    this.messages.clear()
    this.recent = []
  }
}
