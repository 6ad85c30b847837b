import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { referenceNow } from '@/core/window/referenceClock'
import { pairOfOpenedLinkFrame } from '@/link/frames/openFrame'
import { parseLinkElement } from '@/link/frames/packet'
import { usableLinkClient } from '@/link/frames/usableClient'
import { padDeviceNumber } from '@/link/device/deviceNumber'
import { samePair } from '@/link/pairing/pairCache'
import { answerHello } from '@/link/session/answerHello'
import { takeAccept, takeDeny } from '@/link/session/callerAnswers'
import { answerFind, takeCard } from '@/link/session/cards'
import { type IncomingPacket, isSessionPacket } from '@/link/session/incoming'
import { isRosterPerson, linkOwner, linkRoute, pairWith } from '@/link/session/linkAccount'
import { answerChallenge, judgeProof } from '@/link/session/passwordChallenge'
import { offerRetry } from '@/link/session/reconnect'
import { linkSessionDisplay } from '@/link/session/sessionDisplay'
import { getLinkSession, type LinkPhase } from '@/link/session/sessionState'
import { goIdle, work } from '@/link/session/sessionWork'
import { takeDeskSignal } from '@/link/session/startDesk'
import { isTrustedContextValid } from '@/link/session/trustedContext'
import { answerTrustedHello } from '@/link/session/trustedHello'
import type { Element } from '@/xmpp/client/createXmppClient'

/** The packet in an opened message, if its sender is a contact and his device is still the linked one. */
function readIncoming(message: Element, link: Element): IncomingPacket | null {
  const { from = '', type } = message.attrs
  const peer = bareJid(from)
  const pair = pairOfOpenedLinkFrame(message)
  const owner = linkOwner()
  if (!pair || !owner || !usableLinkClient() || type === 'groupchat') return null
  if (!jidResource(from) || peer === owner || !isRosterPerson(peer) || !samePair(pairWith(peer), pair)) return null
  const packet = parseLinkElement(link, referenceNow())
  return packet?.id === padDeviceNumber(pair.id) ? { ...packet, peer, route: linkRoute(from), pair } : null
}

/** Whether a packet may concern a session by a grant, which knows no passwords and only its own device. */
function fitsTrustedSession({ action, pair }: IncomingPacket): boolean {
  const { trusted } = work
  if (!trusted) return true
  return (
    action !== 'challenge' && action !== 'proof' && samePair(pair, trusted.device) && isTrustedContextValid(trusted)
  )
}

function takeGoodbye(phase: LinkPhase): void {
  const session = getLinkSession()
  // He may have given up the line a moment earlier than this side, or while it slept.
  const canRetry = session.caller && !session.trusted && linkSessionDisplay(session) === 'window'
  if (session.lost && canRetry) return offerRetry('Связь не вернулась.')
  const note = phase === 'up' ? 'Собеседник завершил сеанс.' : ''
  goIdle(note)
  if (note) showToast(note)
}

function takeSessionPacket(packet: IncomingPacket): void {
  const { phase, caller } = getLinkSession()
  switch (packet.action) {
    case 'challenge':
      return phase === 'out' && caller ? answerChallenge(packet) : undefined
    case 'proof':
      return phase === 'pin' && !caller ? judgeProof(packet) : undefined
    case 'accept':
    case 'trusted-accept':
      return caller && (phase === 'out' || phase === 'pin') ? takeAccept(packet) : undefined
    case 'deny':
      return phase === 'idle' ? undefined : takeDeny(packet)
    case 'bye':
      return takeGoodbye(phase)
  }
}

function dispatch(packet: IncomingPacket): void {
  if (packet.action === 'card') return takeCard(packet)
  if (packet.action === 'find') return answerFind(packet)
  if (packet.action === 'trusted-hello') return answerTrustedHello(packet)
  const inSession = isSessionPacket(packet)
  if (inSession && !fitsTrustedSession(packet)) return
  if (packet.action === 'offer' || packet.action === 'answer' || packet.action === 'ice') return takeDeskSignal(packet)
  if (packet.action === 'hello') return answerHello(packet)
  if (inSession) takeSessionPacket(packet)
}

/**
 * Takes a message that was rebuilt from an encrypted frame. False for any other; a wrong one is taken without effect.
 */
export function handleLinkPacket(message: Element): boolean {
  const link = message.getChild('link', NS.LINK)
  if (!link) return false
  const packet = readIncoming(message, link)
  if (packet) dispatch(packet)
  return true
}
