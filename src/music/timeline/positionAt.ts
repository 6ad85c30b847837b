import type { MusicState, MusicTrack, TimelinePosition } from '@/cabins/musicRoomSnapshot'

/** Silence between two songs, in ms. */
const TRACK_GAP_MS = 1500
const SERVICE_TRACK_MS = 240_000

const NOTHING: TimelinePosition = { index: -1, positionMs: 0, playing: false, startAt: 0 }

/** 0 for an unknown length: such an entry lasts until the host moves on. */
function trackDurationMs(queue: readonly MusicTrack[], index: number): number {
  const track = queue[index]
  if (!track) return 0
  if (track.durationMs > 0) return track.durationMs
  return track.src === 'yandex' && index < queue.length - 1 ? SERVICE_TRACK_MS : 0
}

/** Where the music is at a time of the host. All members come to the same, without a word from anybody. */
export function musicPositionAt(state: MusicState, time: number): TimelinePosition {
  const { cur, pos, t0, paused, queue } = state
  if (!queue[cur]) return NOTHING
  let startAt = t0 - pos
  if (paused) return { index: cur, positionMs: pos, playing: false, startAt }
  if (time < t0) return { index: cur, positionMs: Math.max(0, pos), playing: false, startAt }
  for (let index = cur; index < queue.length; index++) {
    const length = trackDurationMs(queue, index)
    const positionMs = time - startAt
    // Before its beginning it is the gap that the previous entry left.
    if (positionMs < length || length <= 0) return { index, positionMs, playing: positionMs >= 0, startAt }
    startAt += length + TRACK_GAP_MS
  }
  return NOTHING
}
