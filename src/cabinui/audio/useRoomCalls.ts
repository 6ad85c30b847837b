import { useEffect, useState } from 'react'
import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'

/** The voices of rooms, once they are loaded. */
export function useRoomCalls(): RoomCallManager | undefined {
  const [calls, setCalls] = useState<RoomCallManager>()
  useEffect(() => {
    let wanted = true
    loadRoomCalls().then(
      (loaded) => wanted && setCalls(loaded),
      () => {}, // the server connection was gone: whoever presses a button tries again
    )
    return () => void (wanted = false)
  }, [])
  return calls
}

/** What the voices say of themselves, read anew at each change of theirs. */
export function useVoiceReading<T>(
  calls: RoomCallManager | undefined,
  read: (calls: RoomCallManager) => T,
): T | undefined {
  const [value, setValue] = useState<T>()
  useEffect(() => {
    if (!calls) return undefined
    const again = () => setValue(read(calls))
    again()
    return calls.on(again)
  }, [calls, read])
  return value
}
