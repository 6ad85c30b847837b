import type { MusicRoomSnapshot, TimelinePosition } from '@/cabins/musicRoomSnapshot'

export interface PlayerView {
  /** Somebody else who hosts and is there. */
  hostNick: string
  /** As the host, or through him. */
  canControl: boolean
  /** In ms; 0 when nobody knows. */
  duration: number
  position: number
  status: string
}

function statusOf({ state, isDj, clock, nowPlaying }: MusicRoomSnapshot): string {
  if (!isDj && state?.dj && !clock && state.cur >= 0 && !state.paused) return 'сверяем часы…'
  if (nowPlaying?.error) return nowPlaying.error
  if (!nowPlaying?.loaded) return 'загрузка…'
  if (state?.paused) return 'пауза'
  return clock ? `±${Math.max(1, Math.round(clock.rttMs / 2))} мс` : ''
}

/** What the player shows of the music. `head`: where it is at this moment. */
export function playerView(music: MusicRoomSnapshot, head: TimelinePosition | null): PlayerView {
  const { state, isDj, djPresent, nowPlaying } = music
  const hostNick = !isDj && djPresent ? (state?.dj ?? '') : ''
  const duration = nowPlaying?.track.durationMs ?? 0
  const position = head && head.index >= 0 ? Math.min(duration, Math.max(0, head.positionMs)) : 0
  return { hostNick, canControl: isDj || hostNick !== '', duration, position, status: statusOf(music) }
}
