import { makeId } from '@/core/ids'
import { addClockSample, bestClockSample } from '@/music/clock/clockEstimate'
import { hearState, isHost, isMusicPlaying, type MusicParty } from '@/music/host/musicParty'

const CLOCK_PING_FAST_MS = 400
const CLOCK_PING_FAST_COUNT = 8
const CLOCK_PING_SLOW_MS = 6000
const PING_LIFE_MS = 20_000
const SEALINGS_KEPT = 20

/** The questions to the host about his time, and our answers to those of others. */
export interface ClockPings {
  /** To be told after each change: asks while something plays, quickly at first. */
  follow(): void
  /** What was known of the host's clock may be old. */
  startAnew(): void
  /** `arrivedAt`: before it was opened. */
  answer(from: string, id: string, t1: number, arrivedAt: number): void
  hear(pong: { id: string; t2: number; t3: number }, arrivedAt: number): void
  stop(): void
}

export function clockPings(party: MusicParty): ClockPings {
  const { world } = party
  /** By id: when each question left, or is about to. */
  const open = new Map<string, number>()
  /** How long the last messages took to encrypt. */
  let sealings: readonly number[] = []
  const noteSealing = (begun: number) => (sealings = [...sealings, world.now() - begun].slice(-SEALINGS_KEPT))
  let cancelNext: (() => void) | undefined
  let host = ''
  let count = 0

  const stop = () => {
    cancelNext?.()
    cancelNext = undefined
    host = ''
    open.clear()
  }

  const ask = () => {
    count++
    cancelNext = world.later(ask, count < CLOCK_PING_FAST_COUNT ? CLOCK_PING_FAST_MS : CLOCK_PING_SLOW_MS)
    const id = makeId('pg')
    const t1 = world.now()
    for (const [old, at] of open) if (t1 - at > PING_LIFE_MS) open.delete(old)
    open.set(id, t1)
    // Encryption takes longer than the way: the question counts from its leaving.
    const onLeaving = () => {
      noteSealing(t1)
      if (open.has(id)) open.set(id, world.now())
    }
    world.send({ kind: 'ping', id, t1 }, { to: host, onLeaving }).catch(() => open.delete(id))
  }

  /** Without his clock nobody can tell whether the queue has run out. */
  const isNeeded = ({ state, clock, isCutOff }: MusicParty) =>
    !isCutOff && !isHost(party) && (clock ? isMusicPlaying(party) : !state?.paused && (state?.cur ?? -1) >= 0)

  const follow = () => {
    const wanted = isNeeded(party) ? (party.state?.dj ?? '') : ''
    if (wanted === host) return
    stop()
    if (!wanted) return
    host = wanted
    count = 0
    ask()
  }

  return {
    follow,
    stop,
    startAnew() {
      stop()
      follow()
    },
    answer(to, id, t1, arrivedAt) {
      const begun = world.now()
      const t3 = begun + (sealings.length > 0 ? Math.min(...sealings) : 0)
      const onLeaving = () => noteSealing(begun)
      world.send({ kind: 'pong', id, t1, t2: arrivedAt, t3 }, { to, onLeaving }).catch(() => {}) // he asks again
    },
    hear({ id, t2, t3 }, t4) {
      const t1 = open.get(id)
      if (t1 === undefined) return
      open.delete(id)
      party.samples = addClockSample(party.samples, { t1, t2, t3, t4 })
      party.clock = bestClockSample(party.samples)
      hearState(party)
      world.changed()
    },
  }
}
