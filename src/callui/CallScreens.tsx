import { useCallWindow } from '@/callui/callScreens'

/** Whatever shows of a call over the main window. */
export function CallScreens() {
  const { Window } = useCallWindow()
  return Window && <Window />
}
