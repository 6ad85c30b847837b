import { assistantListenBlock } from '@/assistant/listenBlock'
import { isInRoomVoice, onRoomVoiceChange } from '@/cabinmedia/meshDoor'
import { cabinSession } from '@/cabins/ports'
import { desktopCaptureHeld, onDesktopCaptureHold } from '@/calls/capture/captureHold'
import { isInCall, onCallChange } from '@/calls/engineDoor'
import { isHeardElsewhere, onHeardElsewhere } from '@/core/otherTabTalks'
import { getDeskState, useDeskState } from '@/link/desk/deskState'

/** Others hear the user, or see his screen: then the microphone is theirs. */
export const isVoiceBusy = (): boolean =>
  isInCall() ||
  cabinSession.snapshot().voice !== 'off' ||
  isInRoomVoice() ||
  desktopCaptureHeld() ||
  getDeskState().micOn ||
  isHeardElsewhere()

/** The answer ends the subscription. */
export function onVoiceBusyChange(listener: () => void): () => void {
  const undo = [
    onCallChange(listener),
    cabinSession.on(listener),
    onRoomVoiceChange(listener),
    onDesktopCaptureHold(listener),
    useDeskState.subscribe(listener),
    onHeardElsewhere(listener),
  ]
  return () => {
    for (const stop of undo) stop()
  }
}

export const canAssistantListen = (): boolean =>
  document.visibilityState === 'visible' && !assistantListenBlock.getState().blocked && !isVoiceBusy()
