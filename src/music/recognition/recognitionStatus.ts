import { signal } from '@/core/signal'
import { type DanceStyle, danceStyleForGenre } from '@/music/tags/danceStyle'

/** Which song plays in the cabin, as far as this device can tell. */
export interface RecognitionStatus {
  room: string | null
  status: 'idle' | 'listening' | 'matched' | 'unknown' | 'unavailable'
  /** "capture": by listening; "queue": it is our own queue that plays. */
  source?: 'capture' | 'queue'
  trackId?: string
  title?: string
  artist?: string
  genre?: string
  style?: DanceStyle
}

export const IDLE_RECOGNITION_STATUS: RecognitionStatus = { room: null, status: 'idle' }

let current = IDLE_RECOGNITION_STATUS
const listeners = signal()

export const getRecognitionStatus = (): RecognitionStatus => current

/** The answer unsubscribes. */
export const onRecognitionStatus = listeners.subscribe

const FIELDS = ['room', 'status', 'source', 'trackId', 'title', 'artist', 'genre', 'style'] as const

export function setRecognitionStatus(next: RecognitionStatus): void {
  if (FIELDS.every((field) => next[field] === current[field])) return
  current = next
  listeners.tell()
}

export interface RecognizedTrack {
  id: string
  title: string
  artist: string
  genre?: string
}

export const setRecognitionMatch = (
  room: string,
  source: 'capture' | 'queue',
  { id, title, artist, genre }: RecognizedTrack,
): void =>
  setRecognitionStatus({
    room,
    status: 'matched',
    source,
    trackId: id,
    title,
    artist,
    genre,
    style: danceStyleForGenre(genre),
  })
