import { wait } from '@/core/wait'
import { ownVideoTrack } from '@/calls/video/ownTracks'
import { xml } from '@/xmpp/client/createXmppClient'
import { requestJingle } from '@/calls/jingle/sendJingle'
import { type Call, peerRole } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { RESTART_ANSWER_MS } from '@/calls/recovery/restartState'
import { callReport } from '@/calls/report/callReport'
import { contentModifySenders, directionFromSenders, directionSends, sendersFor } from '@/calls/sdp/directions'
import { setSectionDirection } from '@/calls/sdp/editSdp'
import { restartSetup } from '@/calls/sdp/restartRules'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'

const LOOK_EVERY_MS = 100
const STABLE_WAIT_MS = 2000
const ANSWER_MS = 5000
const TELL_TRIES = 6
export const VIDEO_GATHER_MS = 300

/** Waits until nobody else changes the descriptions. A restart of the connection may still wait for its answer. */
export async function untilStable({ media, video, restart }: Call, ms: number): Promise<boolean> {
  const patience = restart.offer ? ms + RESTART_ANSWER_MS : ms
  // The state stays "stable" while a description is still being set.
  const isStable = () => media?.pc.signalingState === 'stable' && !video.negotiating
  for (const end = Date.now() + patience; Date.now() < end; await wait(LOOK_EVERY_MS)) {
    if (!media || media.isClosed) return false
    if (isStable()) return true
  }
  return isStable()
}

/** Who sends a picture now, as both sides know it. */
const sendersNow = (call: Call) => sendersFor(call.role, ownVideoTrack(call) !== null, call.video.peerSends)

/** True once the peer has answered, or there is nothing to tell any more. */
async function tellSenders(call: Call): Promise<boolean> {
  const { content } = call.video
  const client = getXmpp()
  if (!content || !client || !call.peerFullJid || !isGoing(call)) return true
  const { creator, name } = content
  const senders = contentModifySenders(sendersNow(call), call.role)
  const changed = xml('content', { creator, name, senders })
  const answer = requestJingle(call.peerFullJid, call.session.id, 'content-modify', [changed])
  const silence = wait(ANSWER_MS).then(() => 'silence' as const)
  // A server connection that breaks may take the answer with it. Once it is back, the peer hears how things stand by
  // then.
  const heard = await whileConnected(client, Promise.race([answer, silence]), 'line lost').catch(() => null)
  if (heard === 'silence') return false
  if (heard && !heard.ok) callReport('warn', `content-modify не принят (${heard.cond})`)
  return true
}

/**
 * Tells the peer who sends a picture. One after the other, each as things stand by then: of two quick presses the later
 * one must be heard last. What is sent while the peer's own server connection is broken gets lost, so silence asks for
 * another try.
 */
export const sendModify = (call: Call): Promise<void> =>
  call.video.inOrder(async () => {
    for (let tries = 0; tries < TELL_TRIES; tries++) if (await tellSenders(call)) return
    callReport('warn', 'content-modify остался без ответа')
  })

/** Both sides apply a change of who sends on their own, each with a description that it makes for the other. */
export async function renegotiateDirection(call: Call, mid: string): Promise<void> {
  const { media, video } = call
  if (!media) return
  if (!(await untilStable(call, STABLE_WAIT_MS))) {
    callReport('warn', 'пересогласование видео отложено: идёт другое')
    return
  }
  if (!isGoing(call)) return
  video.negotiating = true
  const senders = video.content?.mid === mid ? sendersNow(call) : 'none'
  try {
    const transceiver = media.transceiverForMid(mid)
    if (transceiver) transceiver.direction = directionFromSenders(senders, call.role)
    const { remoteDescription, localDescription } = media.pc
    const remote = remoteDescription?.sdp ?? ''
    const setup = restartSetup(remote, localDescription?.sdp) ?? 'actpass'
    const sdp = setSectionDirection(remote, mid, directionFromSenders(senders, peerRole(call)), setup)
    await media.setRemoteDescription({ type: 'offer', sdp })
    await media.createAnswer(VIDEO_GATHER_MS)
  } catch (error) {
    callReport('warn', 'пересогласование видео не вышло', String(error))
    await media.rollback().catch(() => {}) // closed meanwhile
  } finally {
    video.negotiating = false
  }
}

/** Our picture goes out in the section that the call has; where that doesn't let us send, both sides change it first. */
export async function joinVideo(call: Call, track: MediaStreamTrack): Promise<void> {
  const { media, video } = call
  if (!video.content || !media) return
  const { mid } = video.content
  if (media.isScreenTrack(track)) await media.transceiverForMid(mid)?.sender.replaceTrack(track)
  else await media.attachCamera(mid, track)
  await announceVideo(call)
}

/** The peer hears that we send now. */
export async function announceVideo(call: Call): Promise<void> {
  const { video, media } = call
  if (!video.content || !media) return
  const agreed = media.transceiverForMid(video.content.mid)?.currentDirection
  if (agreed && !directionSends(agreed)) await renegotiateDirection(call, video.content.mid)
  await sendModify(call)
}
