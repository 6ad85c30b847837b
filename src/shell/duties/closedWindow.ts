import { isRoomCameraOn, isRoomMicOn, voiceRoom } from '@/cabinmedia/meshDoor'
import { cabinSession } from '@/cabins/ports'
import { isCallAnswered, isCallMicOn, onCallChange } from '@/calls/engineDoor'
import { useCallView } from '@/callui/callView'
import { chatName } from '@/core/chatprefs/chatName'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { getDeskState } from '@/link/desk/deskState'
import { noticeVisit } from '@/link/session/noticeVisit'
import { isScreenShown } from '@/xmpp/ports'

/** What the others still get of the user; empty when it is nothing. */
function whatGoesOut(): string {
  const isSeen = (isCallAnswered() && useCallView.getState().camOn) || isRoomCameraOn()
  const isHeard = isCallMicOn() || isRoomMicOn()
  const senses = [isSeen && 'видно', isHeard && 'слышно'].filter(Boolean).join(' и ')
  const isWatched = isScreenShown() && !getDeskState().sharing // whoever is helped reads of that by itself
  return [senses && `вас ${senses}`, isWatched && 'виден ваш экран'].filter(Boolean).join(', ')
}

function tellOfTalk(): void {
  const call = isCallAnswered() ? useCallView.getState().call : null
  const partner = call?.peerJid ?? voiceRoom()
  const rest = partner && whatGoesOut()
  if (!rest) return
  const { room, roomName } = cabinSession.snapshot()
  const name = partner === room ? roomName : chatName(partner)
  const who = isScreenShown() ? '' : `${name} · `
  noticeVisit(`Разговор продолжается: ${rest}`, `${who}Чтобы закончить, откройте Tremzor.`)
}

/** Whoever closes the window during a talk believes that he has hung up. Minimized, it is still in sight. */
export function tellOfTalksBehindWindow(): void {
  let isAway = false
  let wasAnswered = false
  platformBridge()?.onWindowMode?.((mode) => {
    isAway = mode === 'hidden'
    if (isAway) tellOfTalk()
  })
  onCallChange(() => {
    const begins = isCallAnswered() && !wasAnswered
    wasAnswered = isCallAnswered()
    if (begins && isAway) tellOfTalk() // it still rang over there when he closed the window
  })
}
