import { MUJI_NS } from '@/cabinmedia/presence/cabinElement'
import { enteredStay, occupantJid } from '@/cabinmedia/voice/currentStay'
import { failPeer } from '@/cabinmedia/voice/failures'
import { onIceRestartOffer } from '@/cabinmedia/voice/iceRestart'
import { onPeerJingle, onSessionInitiate } from '@/cabinmedia/voice/offerAndAnswer'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { recoveryLead, senderMayRestart } from '@/cabinmedia/voice/recoveryRules'
import { iceRestartCredentials } from '@/cabinmedia/voice/restartSdp'
import { isAuthenticatedCallIq } from '@/calls/sealing/openCallIq'
import { deferCallReply } from '@/calls/sealing/sealedReplies'
import { childElements, elText } from '@/core/elements'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { Element } from '@/xmpp/client/createXmppClient'

/** The room that an offer is for; none for a one-to-one call. */
const offeredRoom = (iq: Element, jingle: Element): string =>
  bareJid((jingle.getChild('muji', MUJI_NS) ?? iq.getChild('muji', MUJI_NS))?.attrs.room)

/** Whether the IQ belongs to the voice of a room. The router answers it; the work goes on by itself. */
export function handleIq(iq: Element): boolean {
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (jingle && !isAuthenticatedCallIq(iq)) return false
  const stay = enteredStay()
  const { type = '', from = '', id = '' } = iq.attrs
  if (type === 'error') {
    if (!stay) return false
    if (stay.pendingInitialIqIds.has(id)) return true // whoever waits for it hears it
    const peer = [...stay.peers.values()].find(({ sentIqIds }) => sentIqIds.has(id))
    if (peer) noteRefusal(peer, iq)
    return peer !== undefined
  }
  if (!jingle || (type !== 'set' && type !== 'get')) return false

  const { action, sid = '' } = jingle.attrs
  const room = action === 'session-initiate' && offeredRoom(iq, jingle)
  if (room) {
    void onSessionInitiate(stay, from, jingle, room)
    return true
  }
  const peer = stay?.peers.get(sid)
  if (!peer || from !== peer.occupantJid) return false
  if (action !== 'transport-info' || !takeRestart(peer, iq, jingle)) void onPeerJingle(peer, jingle)
  return true
}

function noteRefusal(peer: PeerSession, iq: Element): void {
  const reasons = childElements(iq.getChild('error'))
  const cond = reasons.find(({ name }) => name !== 'text')?.name ?? 'error'
  const text = elText(reasons.find(({ name }) => name === 'text'))
  log.warn('call', '[room] IQ error from peer', { nick: peer.nick, cond, text })
  if (!peer.everConnected && peer.state !== 'active') failPeer(peer, text ? `${cond}: ${text}` : cond)
}

/** True for new addresses that belong to a repair, the member's or our own. */
function takeRestart(peer: PeerSession, iq: Element, jingle: Element): boolean {
  const { stay, restart, occupantJid: theirs } = peer
  if (restart?.lead) {
    restart.buffer.push(jingle)
    return true
  }
  const leads = recoveryLead(theirs, occupantJid(stay, stay.myNick))
  if (restart || !senderMayRestart(leads, stay.presenceAt.get(theirs), Date.now())) return false
  const credentials = iceRestartCredentials(jingle, peer.remoteUfrags)
  if (!credentials) return false
  deferCallReply(iq, onIceRestartOffer(peer, iq, jingle, credentials))
  return true
}
