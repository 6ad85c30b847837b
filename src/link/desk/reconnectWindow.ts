/** A lost connection may come back within this time. */
const RESUME_MS = 30_000
const FIRST_RETRY_MS = 1500
const RETRY_EVERY_MS = 5000

/** After the loss. */
function reconnectRetryDelays(): number[] {
  const delays: number[] = []
  for (let delay = FIRST_RETRY_MS; delay < RESUME_MS; delay += RETRY_EVERY_MS) delays.push(delay)
  return delays
}

interface Hooks {
  /** From 1 on. */
  retry(attempt: number): void
  expire(): void
}

interface Clock {
  now(): number
  set(callback: () => void, ms: number): unknown
  clear(handle: unknown): void
}

const realClock: Clock = {
  now: () => Date.now(),
  set: (callback, ms) => setTimeout(callback, ms),
  clear: (handle) => clearTimeout(handle as ReturnType<typeof setTimeout>),
}

/** Counts the time since a running session lost its connection. */
export class ReconnectWindow {
  private lost: number | null = null
  private dead = false
  private timers: unknown[] = []
  private attempt = 0

  private readonly hooks: Hooks
  private readonly clock: Clock

  constructor(hooks: Hooks, clock: Clock = realClock) {
    this.hooks = hooks
    this.clock = clock
  }

  get lostAt(): number | null {
    return this.lost
  }

  get expired(): boolean {
    return this.dead
  }

  canResume(now = this.clock.now()): boolean {
    return !this.dead && (this.lost === null || now - this.lost < RESUME_MS)
  }

  /** The connection went down. */
  drop(): void {
    if (this.lost !== null || this.dead) return
    this.lost = this.clock.now()
    this.attempt = 0
    const retry = () => {
      if (this.lost !== null) this.hooks.retry(++this.attempt)
    }
    const expire = () => {
      if (this.lost === null) return
      this.clear()
      this.dead = true
      this.hooks.expire()
    }
    this.timers = reconnectRetryDelays().map((delay) => this.clock.set(retry, delay))
    this.timers.push(this.clock.set(expire, RESUME_MS))
  }

  /** It came back; too late once the window has expired. */
  back(): void {
    if (!this.dead) this.clear()
  }

  /** Makes the window usable for the next session. */
  stop(): void {
    this.clear()
    this.dead = false
  }

  private clear(): void {
    for (const timer of this.timers) this.clock.clear(timer)
    this.timers = []
    this.lost = null
    this.attempt = 0
  }
}

/** Whether a packet with an offer, an answer or a candidate is for the running session. */
export const acceptsDeskSignal = (packet: {
  samePeer: boolean
  sessionSid: string
  packetSid: string
  lostAt: number | null
  now: number
}): boolean =>
  packet.samePeer &&
  packet.sessionSid !== '' &&
  packet.packetSid === packet.sessionSid &&
  (packet.lostAt === null || packet.now - packet.lostAt < RESUME_MS)
