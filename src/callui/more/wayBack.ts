import { openCabin } from '@/cabinmedia/ports'
import { type CallSession, isLiveCall } from '@/calls/lifecycle/callSession'
import { useCallView } from '@/callui/callView'
import { useGroupCall } from '@/callui/group/groupCallView'
import { enterCabin, hasCabin } from '@/callui/more/callToCabin'
import { offerWay, takesOut } from '@/callui/more/wayNotice'
import { callActions } from '@/callui/window/callActions'
import { chatName } from '@/core/chatprefs/chatName'
import { errorText } from '@/core/errorText'
import { showFailure } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'
import { contactOf } from '@/core/session/contactOf'
import { useSettings } from '@/core/settings/settingsStore'

interface Place {
  /** Where the user is no more. */
  text: string
  /** `micOn`: whether he was heard in the call. */
  goBack: (micOn: boolean) => Promise<void>
  /** Nobody talks there any more. In a cabin one may sit alone. */
  isOver?: () => boolean
}

/** Where the user was when the call began, or when he took it. */
let left: { callId: string; place: Place | undefined } | undefined
/**
 * Where he may still go back to, as long as the notice says so. Another call that he takes ends the notice, but is told to
 * `offerWayBack` first, which offers the same place once more after it.
 */
let offered: Place | undefined

/** Only a room that the user is in tells who talks. */
function isGroupSilent(room: string): boolean {
  const { mucNick = '', mucOccupants = [], callNicks = [] } = contactOf(room) ?? {}
  return mucOccupants.includes(mucNick) && callNicks.every((nick) => nick === mucNick)
}

function currentPlace(): Place | undefined {
  const cabin = openCabin.room()
  const group = useGroupCall.getState().call
  if (cabin)
    return {
      text: 'Из-за звонка вы вышли из каюты.',
      goBack: () => enterCabin(cabin, !useSettings.getState().cabinMicMuted, chatName(cabin)),
    }
  if (!group) return undefined
  const goBack = async (micOn: boolean) => {
    const { enterGroupCall } = await loadPart(import('@/callui/group/followGroupCall'))
    await enterGroupCall(group.room, undefined, group.micOn && micOn)
  }
  return { text: 'Из-за звонка вы вышли из разговора группы.', goBack, isOver: () => isGroupSilent(group.room) }
}

/** A call takes its user out of a cabin. When it is over he reads so, and may go back, unless the talk goes on in another. */
export function offerWayBack(session: CallSession): void {
  const { id, state } = session
  if (left?.callId !== id && takesOut(state)) left = { callId: id, place: currentPlace() ?? offered }
  if (isLiveCall(session) || left?.callId !== id) return
  const { place } = left
  left = undefined
  if (!place || place.isOver?.() || hasCabin(session)) return
  const { micOn } = useCallView.getState()
  const goBack = () => {
    callActions.close() // a call that failed would lie over the cabin
    place.goBack(micOn).catch((error: unknown) => showFailure(error, errorText(error)))
  }
  offered = place
  offerWay(place.text, 'Вернуться', goBack, { onEnd: () => (offered = undefined), isOver: place.isOver })
}
