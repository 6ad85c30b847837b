import { setFields } from '@/core/setFields'
import { wait } from '@/core/wait'
import { endCamera } from '@/cabinmedia/camera/roomCamera'
import { releaseComputerSound } from '@/cabinmedia/microphone/computerSound'
import { openCabin, robotStream } from '@/cabinmedia/ports'
import { sendCabinPresence, setVoicePresenceRoom } from '@/cabinmedia/presence/sendCabinPresence'
import { forgetVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { cabinScreenState, setCabinScreenRoom } from '@/cabinmedia/state/cabinMediaState'
import { stopTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { endCallAudio } from '@/cabinmedia/voice/callAudioUse'
import { captureTurn, currentStay, restoreCountedNicks, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { closePeer, tellPeerEnd } from '@/cabinmedia/voice/peers'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { playHangupSound } from '@/core/notify/sounds'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { stopCabinScreenShare } from '@/xmpp/ports'

/** A dead server connection must not hold up whoever leaves. */
const GOODBYE_MS = 1000

/** Whatever the way out: no track lives on, no connection, no claim to the voice. */
export function cleanUpStay(stay: Stay): void {
  const { room, ownership, localStream, listenerTrack } = stay
  ownership?.release()
  stay.ownership = null
  for (const peer of stay.peers.values()) closePeer(peer, { quiet: true })
  clearTimeout(stay.pairReport)
  for (const undo of stay.cleanUps.splice(0)) undo()
  restoreCountedNicks(stay)
  forgetVoiceLinks(room)
  setVoicePresenceRoom(room, false)
  stay.microphone.request++
  stay.microphone.cabin?.close()
  for (const track of [...(localStream?.getTracks() ?? []), listenerTrack]) track?.stop()
  setFields(stay, { localStream: null, listenerTrack: null, micOn: false, offline: false, joining: false })
  releaseComputerSound(stay)
  robotStream.stopAll()
  endCamera(stay)
  stopTresicSource()
  if (cabinScreenState().room === room) setCabinScreenRoom(openCabin.room()) // screens go on without voice
  endCallAudio(stay)
}

/** Leaves the voice, or ends an entry. Settles when the others were told, after a second at the latest. */
export async function leaveVoice(): Promise<void> {
  const stay = currentStay()
  setCurrentStay(null)
  const isLast = captureTurn()
  if (!stay?.entered) {
    if (stay) cleanUpStay(stay)
    return emitVoice()
  }
  const { room, myNick } = stay
  log.marker('ROOM_CALL_LEAVE', { room })
  callReport('info', 'выходим из звонка')
  if (!isCabinRoom(room)) playHangupSound()
  const goodbyes = [...stay.peers.values()].map((peer) => tellPeerEnd(peer, 'success'))
  cleanUpStay(stay)
  emitVoice()
  const told = sendCabinPresence(room).catch((error: unknown) =>
    log.warn('call', '[room] leave presence failed', error),
  )
  await Promise.race([Promise.all([told, ...goodbyes]), wait(GOODBYE_MS)])
  if (!isLast()) return
  useSession.getState().setMucCallState(room, myNick, false)
  emitVoice()
}

/** Another voice begins: that of the room ends, with the cabin that it belongs to. */
export async function leaveForPersonalCall(): Promise<void> {
  const room = currentStay()?.room
  if (room) emitVoice({ type: 'retired', room })
  const cabin = openCabin.room()
  const ofCabin = cabin !== null && (!room || cabin === room)
  await Promise.all([leaveVoice(), ofCabin ? openCabin.close() : stopCabinScreenShare()])
}
