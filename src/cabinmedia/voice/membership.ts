import { onMujiPresence, type MujiPresenceInfo } from '@/cabinmedia/presence/readRoomVoice'
import { robotStream } from '@/cabinmedia/ports'
import { beginAway } from '@/cabinmedia/voice/away'
import { callInTurn } from '@/cabinmedia/voice/callInTurn'
import { occupantJid, preparingMembers, readyMembers } from '@/cabinmedia/voice/currentStay'
import { closePeer, stopPeerTimer } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { onPeerReturn } from '@/cabinmedia/voice/recovery'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { log } from '@/core/log/logger'

/** A member whose voice still comes has perhaps only lost his connection to the server. */
const peerAwayAction = (everConnected: boolean, state: RTCPeerConnectionState): 'wait' | 'close' =>
  everConnected && (state === 'connected' || state === 'disconnected') ? 'wait' : 'close'

/** The room doesn't name him any more. */
function onMemberLeft(peer: PeerSession, thrownOut = false): void {
  const { nick, everConnected, webrtc } = peer
  if (!thrownOut && peerAwayAction(everConnected, webrtc.pc.connectionState) === 'wait') return beginAway(peer)
  log.info('call', '[room] peer left call', { nick, thrownOut })
  callReport('info', `ушёл ${nick}`)
  closePeer(peer)
}

function endAway(peer: PeerSession): void {
  if (!peer.away) return
  stopPeerTimer(peer, 'away')
  peer.away = null
  callReport('info', `${peer.nick} вернулся`)
  emitVoice()
}

function onMemberPresence(stay: Stay, nick: string, info: MujiPresenceInfo): void {
  const { inCall, preparing, pairUpdate, thrownOut } = info
  const jid = occupantJid(stay, nick)
  const peer = stay.byOccupant.get(jid)
  if (pairUpdate && peer && !peer.away) return
  const ready = inCall && !preparing
  if (ready) {
    if (!stay.readyNicks.has(nick)) stay.enteredAt.set(jid, Date.now())
    stay.readyNicks.add(nick)
    stay.presenceAt.set(jid, Date.now())
  } else {
    stay.readyNicks.delete(nick)
    robotStream.dropOccupant(jid)
  }
  if (!inCall) {
    if (peer && (!peer.away || thrownOut)) onMemberLeft(peer, thrownOut)
    return
  }
  if (peer) endAway(peer)
  if (peer && ready && !stay.offline && peer.initialRetry !== 'scheduled') onPeerReturn(peer)
  // Also whoever was just dropped because he came back.
  if (!ready || !stay.localStream || stay.joining || stay.byOccupant.has(jid)) return
  callReport('info', `поздно вошёл ${nick} – звоним`)
  void callInTurn(stay, nick)
}

/** Follows who comes into the room's voice and who leaves it. */
export function followMembers(stay: Stay): void {
  for (const nick of readyMembers(stay)) stay.readyNicks.add(nick)
  stay.cleanUps.push(
    onMujiPresence((room, nick, info) => {
      if (room === stay.room && nick !== stay.myNick && !info.self) onMemberPresence(stay, nick, info)
    }),
  )
}

/** After the server connection was lost: a room tells who is there, but never who left meanwhile. */
export function dropAbsentMembers(stay: Stay): void {
  const ready = readyMembers(stay)
  const there = new Set([...ready, ...preparingMembers(stay)])
  for (const nick of stay.readyNicks)
    if (!ready.includes(nick)) {
      stay.readyNicks.delete(nick)
      robotStream.dropOccupant(occupantJid(stay, nick))
    }
  for (const peer of stay.peers.values()) if (!there.has(peer.nick) && !peer.away) onMemberLeft(peer)
}
