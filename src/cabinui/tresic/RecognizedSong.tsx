import { useSyncExternalStore } from 'react'
import { Icon } from '@/look/icons/Icon'
import {
  getRecognitionStatus,
  onRecognitionStatus,
  type RecognitionStatus,
} from '@/music/recognition/recognitionStatus'

const TEXTS = {
  unknown: 'Трек не найден в локальной базе',
  unavailable: 'Распознавание недоступно',
  listening: 'Распознаём музыку…',
  idle: 'Распознаём музыку…',
}

/** What is known of the song that plays in that cabin. */
export function useRecognition(room: string | null): RecognitionStatus | null {
  const status = useSyncExternalStore(onRecognitionStatus, getRecognitionStatus)
  return room !== null && status.room === room ? status : null
}

/** Names the song that comes out of somebody's computer. */
export function RecognizedSong({ room }: { room: string | null }) {
  const recognized = useRecognition(room)
  if (recognized?.source !== 'capture') return null
  const { status, artist, title, genre } = recognized
  const name = status === 'matched' ? [artist, title].filter(Boolean).join(' – ') || 'Трек распознан' : TEXTS[status]
  return (
    <p className="tresic-recognized" role="status">
      <Icon name={status === 'matched' ? 'music' : 'search'} size={18} />
      <span>
        {name}
        {status === 'matched' && genre && <small>{genre}</small>}
      </span>
    </p>
  )
}
