import { useEffect, useState } from 'react'
import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'

const EVERY_MS = 500

/** The open cabin's session for a screen; the music's clock moves it twice a second. */
export function useTresicSnapshot(): MusicRoomSnapshot {
  const [snapshot, setSnapshot] = useState(cabinSession.snapshot)
  useEffect(() => {
    const read = () => setSnapshot(cabinSession.snapshot())
    read()
    const stop = cabinSession.on(read)
    const timer = setInterval(read, EVERY_MS)
    return () => {
      clearInterval(timer)
      stop()
    }
  }, [])
  return snapshot
}
