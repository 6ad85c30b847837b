import type { MusicState, MusicTrack } from '@/cabins/musicRoomSnapshot'
import type { PlayerTarget } from '@/music/timeline/playerTarget'
import { musicPositionAt } from '@/music/timeline/positionAt'
import { isServiceTrack } from '@/music/wire/trackAddress'

/** The next song is fetched when less than this is left. */
const NEXT_TRACK_PRELOAD_MS = 25_000
/** Timers are late rather than early; a little more, and the next song is there when we look. */
const BOUNDARY_SLACK_MS = 20
const SHORTEST_WAIT_MS = 50
/** A browser's timer with a longer wait than 25 days fires at once. */
const LONGEST_WAIT_MS = 60_000

export interface MusicPlan {
  /** None: silence. */
  target: PlayerTarget | null
  /** Soon needed. */
  preload?: MusicTrack
  /** When to look again, in ms; the answer changes by itself. */
  wakeIn?: number
}

export const SILENCE: MusicPlan = { target: null }

/** What the player has to do now. `offsetMs`: the host's clock minus `now`'s. */
export function planMusic(room: string, state: MusicState, offsetMs: number, now: number): MusicPlan {
  const time = now + offsetMs
  const head = musicPositionAt(state, time)
  const track = state.queue[head.index]
  if (!track || isServiceTrack(track)) return SILENCE
  if (state.paused) return { target: null, preload: track } // whoever came meanwhile has it when it goes on
  const isArmed = head.index === state.cur && time < state.t0
  const target = {
    room,
    track,
    startAtLocalMs: head.startAt - offsetMs,
    ...(isArmed && { armAtLocalMs: state.t0 - offsetMs }),
  }
  const remaining = track.durationMs - head.positionMs
  const next = state.queue[head.index + 1]
  const wait = (isArmed ? state.t0 - time : remaining) + BOUNDARY_SLACK_MS
  return {
    target,
    ...(next && !isServiceTrack(next) && remaining < NEXT_TRACK_PRELOAD_MS && { preload: next }),
    wakeIn: Math.min(Math.max(SHORTEST_WAIT_MS, wait), LONGEST_WAIT_MS),
  }
}
