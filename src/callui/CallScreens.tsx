import { useCallScreens } from '@/callui/callScreens'

/** Whatever shows of a call over the main window. One that rings lies above that of a group. */
export function CallScreens() {
  const { Window, GroupCall } = useCallScreens()
  return (
    <>
      {GroupCall && <GroupCall />}
      {Window && <Window />}
    </>
  )
}
