import { useEffect, useState } from 'react'
import type { MusicRoomSnapshot, TimelinePosition } from '@/cabins/musicRoomSnapshot'
import { attempt } from '@/cabinui/attempt'
import { loadMusicEngine, musicEngine } from '@/music/door'
import type { MusicEngine } from '@/music/engine'

/** Does what the user asked for with the shared music, and tells him when it fails. */
export const withMusic = (work: (music: MusicEngine) => Promise<unknown>): void =>
  attempt(async () => work(await loadMusicEngine()))

const EVERY_MS = 250

/** Where the music is, while somebody looks. */
export function useMusicHead(music: MusicRoomSnapshot): TimelinePosition | null {
  const { head: last } = music
  const [head, setHead] = useState(last)
  useEffect(() => {
    const read = () => {
      if (!document.hidden) setHead(musicEngine()?.head() ?? last)
    }
    read()
    const timer = setInterval(read, EVERY_MS)
    return () => clearInterval(timer)
  }, [last])
  return head
}
