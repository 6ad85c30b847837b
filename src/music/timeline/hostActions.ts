import type { MusicState, MusicTrack, MusicWish } from '@/cabins/musicRoomSnapshot'
import { musicPositionAt } from '@/music/timeline/positionAt'
import { nextRevision } from '@/music/wire/musicMessage'

/** A start sounds this much later, so that everybody knows of it in time. */
export const MUSIC_START_LEAD_MS = 1000
/** A seek leaves this much of the song. */
const SEEK_REST_MS = 50

export type MusicAction =
  | { kind: 'play'; index: number; positionMs?: number }
  | { kind: 'pause' }
  | { kind: 'resume' }
  | { kind: 'seek'; positionMs: number }
  | { kind: 'queue'; queue: readonly MusicTrack[] }
  | { kind: 'wishes'; wishes: readonly MusicWish[] }
  | { kind: 'stop' }

export const emptyMusicState = (dj: string, rev: number, t0: number): MusicState => ({
  rev,
  dj,
  t0,
  cur: -1,
  pos: 0,
  paused: false,
  queue: [],
  wishes: [],
})

const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high))

/** What the host makes of the state. `now` is its own time. */
export function applyMusicAction(state: MusicState, now: number, action: MusicAction): MusicState {
  const head = musicPositionAt(state, now)
  const here = { cur: head.index, pos: Math.max(0, head.positionMs) }
  const next: MusicState = { ...state, rev: nextRevision(state.rev), t0: now }
  const start = now + MUSIC_START_LEAD_MS
  switch (action.kind) {
    case 'play': {
      const cur = between(-1, action.index, state.queue.length - 1)
      return { ...next, cur, pos: Math.max(0, action.positionMs ?? 0), t0: start, paused: false }
    }
    case 'pause':
      return { ...next, ...here, paused: true }
    case 'resume':
      return { ...next, ...here, t0: start, paused: false }
    case 'seek': {
      const cur = head.index < 0 ? state.cur : head.index
      const last = Math.max(0, (state.queue[cur]?.durationMs ?? 0) - SEEK_REST_MS)
      return { ...next, cur, pos: between(0, action.positionMs, last), t0: state.paused ? now : start }
    }
    case 'queue':
      return { ...next, ...placeIn(action.queue, state, here), queue: action.queue }
    case 'wishes':
      return { ...next, ...here, wishes: action.wishes }
    case 'stop':
      return { ...next, cur: -1, pos: 0, paused: false }
  }
}

type Place = Pick<MusicState, 'cur' | 'pos'>

/** The playing entry plays on wherever it went; once removed, the one in its place starts. */
function placeIn(queue: readonly MusicTrack[], state: MusicState, here: Place): Place & { paused: boolean } {
  const { paused } = state
  const playing = state.queue[here.cur]
  if (!playing || queue.length === 0) return { cur: -1, pos: 0, paused: false }
  const cur = queue.findIndex(({ id }) => id === playing.id)
  if (cur >= 0) return { cur, pos: here.pos, paused }
  return { cur: Math.min(here.cur, queue.length - 1), pos: 0, paused }
}
