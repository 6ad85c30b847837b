import { useState } from 'react'
import { loadRoomScreens } from '@/cabinmedia/meshDoor'
import { attempt } from '@/cabinui/attempt'
import { ScreenPicker } from '@/callui/pickers/ScreenPicker'
import { listDisplaySources } from '@/callui/pickers/shareLists'

/** Shows the user's screen to the cabin. `sharing`: he does already. */
export function useScreenShare(room: string, sharing: boolean) {
  const [choosing, setChoosing] = useState(false)
  const stop = () => {
    setChoosing(false)
    attempt(async () => (await loadRoomScreens()).stopSharing())
  }
  const open = () =>
    attempt(async () => {
      await loadRoomScreens() // a choice must not wait for the server connection
      setChoosing(true)
    })
  const picker = choosing && (
    <ScreenPicker
      loadSources={listDisplaySources}
      onClose={() => setChoosing(false)}
      onStop={sharing ? stop : undefined}
      onStart={(choice) => {
        setChoosing(false)
        attempt(async () => (await loadRoomScreens()).start(room, choice))
      }}
    />
  )
  return { choosing, open, stop, picker }
}
