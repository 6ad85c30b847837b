import { isInRoomVoice, isRoomMicOn, onRoomVoiceChange } from '@/cabinmedia/meshDoor'
import { cabinSession } from '@/cabins/ports'
import { desktopCaptureHeld } from '@/calls/capture/captureHold'
import { isCallAnswered, isCallMicOn, isInCall, onCallChange } from '@/calls/engineDoor'
import { endGreeting } from '@/core/notify/bootSound'
import { showToast } from '@/core/notify/toast'
import {
  followOtherTabTalks,
  isHeardElsewhere,
  noteHeardHere,
  onHeardElsewhere,
  tellTalkBegins,
} from '@/core/otherTabTalks'
import { holdPage } from '@/core/pageHolds'
import { areOthersHeard, interruptRecordings, isOverheard } from '@/core/recordings'
import { getDeskState, useDeskState } from '@/link/desk/deskState'
import { isScreenShown } from '@/xmpp/ports'

const isHeardInTalk = () => isCallMicOn() || isRoomMicOn()
const isHeardHere = () => isHeardInTalk() || getDeskState().micOn
const isHearingOthers = () => isCallAnswered() || (isInRoomVoice() && !cabinSession.snapshot().deafened)

/** Each of them ends what is being recorded, also in the middle of another one. A call that only rings does, too. */
const beginnings = () => [
  isInCall(),
  cabinSession.snapshot().voice !== 'off' || isInRoomVoice(),
  isHeardHere(),
  isHearingOthers(),
]

/** What is said in a call or cabin isn't meant for whoever sees the computer, or shows his. */
const isHeardTwice = () => getDeskState().micOn && (isHeardInTalk() || isHeardElsewhere())

async function leaveDeskVoice(): Promise<void> {
  const { setLinkVoice } = await import('@/link/desk/voice')
  await setLinkVoice(false)
  showToast('Вас слышат в другом разговоре: в Линке вас больше не слышно.')
}

/**
 * What the user records for one person pauses where a talk with others begins, and his voice in Link ends. A page that
 * he leaves by mistake would end the talk.
 */
export function followTalks(): void {
  let before = beginnings()
  let letPageGo: (() => void) | undefined
  let wasHeardTwice = false
  const look = () => {
    const now = beginnings()
    const begins = now.some((on, place) => on && !before[place])
    const leavesDesk = isHeardTwice() && !wasHeardTwice
    before = now
    wasHeardTwice = isHeardTwice()
    noteHeardHere(isHeardHere())
    if (isCallAnswered() || isInRoomVoice()) letPageGo ??= holdPage()
    else {
      letPageGo?.()
      letPageGo = undefined
    }
    if (begins) {
      endGreeting()
      interruptRecordings()
      tellTalkBegins()
    }
    if (leavesDesk) void leaveDeskVoice()
  }
  isOverheard.connect(() => isHeardHere() || isHeardElsewhere())
  areOthersHeard.connect(isHearingOthers)
  isScreenShown.connect(desktopCaptureHeld)
  followOtherTabTalks(interruptRecordings)
  onHeardElsewhere(look)
  onCallChange(look)
  cabinSession.on(look)
  onRoomVoiceChange(look)
  useDeskState.subscribe(look)
}
