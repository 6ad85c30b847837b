import type { ShuttlePlayback } from '@/domvara/state/records'
import { START_DELAY_MS } from '@/domvara/state/shuttleState'

/* Pure: each change is a new record with a higher revision. `now` is the DJ's time. */

const clampTo = (position: number, duration: number) => {
  const bounded = Number.isFinite(duration) && duration > 0 ? Math.min(position, duration) : position
  return Math.max(0, bounded)
}

export function playbackPosition(playback: ShuttlePlayback, duration: number, now: number): number {
  const { trackId, paused, positionMs, t0 } = playback
  return trackId === null ? 0 : clampTo(paused ? positionMs : positionMs + Math.max(0, now - t0), duration)
}

/** Until the start; 0 when nothing is awaited. */
export const playbackCountdown = ({ paused, trackId, t0 }: ShuttlePlayback, now: number): number =>
  paused || trackId === null ? 0 : Math.max(0, t0 - now)

export const playbackEnded = (playback: ShuttlePlayback, duration: number, now: number): boolean =>
  playback.trackId !== null && !playback.paused && duration > 0 && playbackPosition(playback, duration, now) >= duration

const bumpPlayback = (playback: ShuttlePlayback, patch: Partial<ShuttlePlayback>): ShuttlePlayback => ({
  ...playback,
  ...patch,
  rev: playback.rev + 1,
})

const startAt = (now: number, delay: number) => ({ t0: now + delay, delayMs: delay, paused: false })

export const setPlaybackDj = (playback: ShuttlePlayback, djId: string): ShuttlePlayback =>
  bumpPlayback(playback, { djId })

export const releaseDjPlayback = (playback: ShuttlePlayback, duration: number, now: number): ShuttlePlayback =>
  bumpPlayback(playback, { djId: null, paused: true, positionMs: playbackPosition(playback, duration, now) })

export const startTrackPlayback = (
  playback: ShuttlePlayback,
  trackId: string,
  now: number,
  delay = START_DELAY_MS,
): ShuttlePlayback => bumpPlayback(playback, { trackId, positionMs: 0, ...startAt(now, delay) })

export const pausePlayback = (playback: ShuttlePlayback, duration: number, now: number): ShuttlePlayback =>
  playback.paused
    ? playback
    : bumpPlayback(playback, { paused: true, positionMs: playbackPosition(playback, duration, now), t0: now })

export const resumePlayback = (playback: ShuttlePlayback, now: number, delay = START_DELAY_MS): ShuttlePlayback =>
  !playback.paused || playback.trackId === null ? playback : bumpPlayback(playback, startAt(now, delay))

export function seekPlayback(
  playback: ShuttlePlayback,
  target: number,
  duration: number,
  now: number,
  delay = START_DELAY_MS,
): ShuttlePlayback {
  if (playback.trackId === null) return playback
  const positionMs = clampTo(target, duration)
  return bumpPlayback(playback, playback.paused ? { positionMs, t0: now } : { positionMs, ...startAt(now, delay) })
}

export const stopPlayback = (playback: ShuttlePlayback): ShuttlePlayback =>
  bumpPlayback(playback, { trackId: null, positionMs: 0, paused: true })
