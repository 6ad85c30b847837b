import { isInRoomVoice, isRoomMicOn, onRoomVoiceChange } from '@/cabinmedia/meshDoor'
import { cabinSession } from '@/cabins/ports'
import { desktopCaptureHeld } from '@/calls/capture/captureHold'
import { isCallMicOn, isInCall, onCallChange } from '@/calls/engineDoor'
import { interruptRecordings, isOverheard } from '@/core/recordings'
import { getDeskState, useDeskState } from '@/link/desk/deskState'
import { isScreenShown } from '@/xmpp/ports'

const isHeard = () => isCallMicOn() || isRoomMicOn() || getDeskState().micOn

/** Each of them ends what is being recorded, also in the middle of another one. A call that only rings does, too. */
const beginnings = () => [isInCall(), cabinSession.snapshot().voice !== 'off' || isInRoomVoice(), isHeard()]

/** What the user records for one person pauses where a talk with others begins. */
export function followTalks(): void {
  let before = beginnings()
  const look = () => {
    const now = beginnings()
    const begins = now.some((on, place) => on && !before[place])
    before = now
    if (begins) interruptRecordings()
  }
  isOverheard.connect(isHeard)
  isScreenShown.connect(desktopCaptureHeld)
  onCallChange(look)
  cabinSession.on(look)
  onRoomVoiceChange(look)
  useDeskState.subscribe(look)
}
