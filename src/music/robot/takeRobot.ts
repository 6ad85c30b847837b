import { addRemoteIce, flushRemoteIce, noteOwnDescription } from '@/cabinmedia/link/candidateQueue'
import { remoteCandidates } from '@/cabinmedia/link/candidates'
import { endSession } from '@/cabinmedia/link/sendJingle'
import { ensureScreenServers } from '@/cabinmedia/screen/screenServers'
import { enteredStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import { jingleToSdp } from '@/calls/sdp/jingleToSdp'
import { isAuthenticatedCallIq } from '@/calls/sealing/openCallIq'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { taskQueue } from '@/core/taskQueue'
import {
  armRobotDeadline,
  deliverRobot,
  dropRobot,
  endRobot,
  failSignaling,
  flushRobotIce,
  isCurrentRobot,
  noteRobot,
  openRobotPeer,
  type RobotPeer,
  robotPeers,
  robotsOf,
} from '@/music/robot/robotPeer'
import { parseRobotElement } from '@/music/robot/robotRef'
import { takeRobotAnswer } from '@/music/robot/sendRobot'
import type { Element } from '@/xmpp/client/createXmppClient'

/** An offer that is being taken. */
interface Invite {
  room: string
  occupantJid: string
  inOrder: ReturnType<typeof taskQueue>
}

const invites = new Map<string, Invite>()

export function forgetInvites(occupantJid?: string): void {
  for (const [sid, invite] of invites)
    if (occupantJid === undefined || invite.occupantJid === occupantJid) invites.delete(sid)
}

/** The cabin that the user's voice is in, if the sender may play there: he is in voice too, so that a list shows him. */
function voiceRoomWith(from: string, room: string): string | null {
  const stay = enteredStay()
  const nick = jidResource(from)
  const isThere = stay && !stay.joining && isCabinRoom(stay.room) && stay.room === bareJid(room)
  return isThere && bareJid(from) === stay.room && nick !== stay.myNick && stay.readyNicks.has(nick) ? stay.room : null
}

/** Whether the IQ belongs to the sound of a member's computer. The router answers it; the work goes on by itself. */
export function handleRobotIq(iq: Element): boolean {
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (!jingle || !isAuthenticatedCallIq(iq)) return false
  const { from = '' } = iq.attrs
  const { action, sid = '' } = jingle.attrs
  const offeredRoom = action === 'session-initiate' ? parseRobotElement(jingle) : null
  const known = robotPeers.get(sid) ?? invites.get(sid)
  if (known) {
    if (known.occupantJid !== from) return false
    if (!offeredRoom) void inItsTurn(known, () => takeStep(sid, jingle))
    return true
  }
  if (!sid || !offeredRoom) return false
  const room = voiceRoomWith(from, offeredRoom)
  if (room) {
    const invite = { room, occupantJid: from, inOrder: taskQueue() }
    invites.set(sid, invite)
    void inItsTurn(invite, () => accept(invite, sid, jingle)).finally(() => {
      if (invites.get(sid) === invite) invites.delete(sid)
    })
  } else void endSession(from, sid, 'decline')
  return true
}

const inItsTurn = ({ inOrder }: Pick<Invite, 'inOrder'>, step: () => Promise<void>): Promise<void> =>
  inOrder(step).catch((error: unknown) => log.warn('call', '[robot] jingle failed', error))

async function accept(invite: Invite, sid: string, jingle: Element): Promise<void> {
  const { room, occupantJid, inOrder } = invite
  const stay = enteredStay()
  const isWanted = () => stay !== null && isCurrentStay(stay)
  await ensureScreenServers()
  if (invites.get(sid) !== invite || !isWanted()) return
  for (const older of robotsOf('recv', occupantJid)) endRobot(older, 'success')
  const nick = jidResource(occupantJid)
  const peer = openRobotPeer({ room, nick, occupantJid, sid, role: 'recv', inOrder, isWanted })
  noteRobot(peer, 'TRESIC_OFFER_RECEIVED')
  try {
    await peer.webrtc.setRemoteDescription({ type: 'offer', sdp: jingleToSdp(jingle, 'offer', 'initiator') })
    if (!isCurrentRobot(peer)) return
    peer.remoteSet = true
    await flushRemoteIce(peer)
    const { sdp } = await peer.webrtc.createAnswer()
    if (!isCurrentRobot(peer)) return
    noteOwnDescription(peer, sdp)
    armRobotDeadline(peer)
    const initiator = jingle.attrs.initiator || occupantJid
    if (!(await deliverRobot(peer, 'session-accept', sdp, { initiator }))) return
    noteRobot(peer, 'TRESIC_ANSWER_SENT')
    flushRobotIce(peer)
  } catch (error) {
    if (!isCurrentRobot(peer)) return
    log.warn('call', '[robot] accept failed', error)
    failSignaling(peer)
    showToast('Музыка робота TREsic не подключилась')
  }
}

async function takeStep(sid: string, jingle: Element): Promise<void> {
  const peer = robotPeers.get(sid)
  if (!peer || !isCurrentRobot(peer)) return
  const { action } = jingle.attrs
  if (action === 'session-accept') await takeRobotAnswer(peer, jingle)
  else if (action === 'transport-info') await addRemoteIce(peer, remoteCandidates(jingle))
  else if (action === 'session-terminate') takeEnd(peer, jingle)
}

function takeEnd(peer: RobotPeer, jingle: Element): void {
  dropRobot(peer)
  if (peer.role !== 'send') return
  const reason = jingle.getChild('reason')
  if (reason?.getChild('connectivity-error')) {
    noteRobot(peer, 'TRESIC_PEER_TIMEOUT')
    peer.retry?.('connectivity')
  } else if (reason?.getChild('failed-application')) {
    noteRobot(peer, 'TRESIC_SIGNAL_FAILED')
    peer.retry?.('signaling')
  }
}
