import { wait } from '@/core/wait'
import { errorText } from '@/core/errorText'
import { midOfContent } from '@/calls/jingle/contentMids'
import { notifyJingle } from '@/calls/jingle/sendJingle'
import { type Call, peerRole } from '@/calls/lifecycle/call'
import { isGoing, setState } from '@/calls/lifecycle/currentCall'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import {
  directionFromSenders,
  directionReceives,
  isSenders,
  type Senders,
  sendersInclude,
} from '@/calls/sdp/directions'
import { addContentsToOffer, liveMids } from '@/calls/sdp/editSdp'
import { contentDescription, contentTransport } from '@/calls/sdp/jingleToSdp'
import { contentAddGlare, RENEGOTIATING_REASON, restartSetup, sdpSetup } from '@/calls/sdp/restartRules'
import { bundleGroup, contentsForMids } from '@/calls/sdp/sdpToJingle'
import { addVideoContent, noteVideo, yieldAdd } from '@/calls/video/addVideoContent'
import { dropOwnVideo, ownVideoTrack } from '@/calls/video/ownTracks'
import { renegotiateDirection, sendModify, VIDEO_GATHER_MS } from '@/calls/video/videoDirection'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const YIELD_WAIT_MS = 4000
const YIELD_LOOK_MS = 50

const isVideo = (content: Element) => contentDescription(content)?.attrs.media === 'video'
const sendersOf = ({ attrs }: Element): Senders => (isSenders(attrs.senders) ? attrs.senders : 'both')
const creatorOf = (call: Call, { attrs: { creator } }: Element) =>
  creator === 'initiator' || creator === 'responder' ? creator : peerRole(call)

interface Refusal {
  line: string
  condition: 'failed-application' | 'unsupported-applications' | 'general-error'
}

async function refuse(call: Call, contents: Element[], { line, condition }: Refusal): Promise<void> {
  callReport('warn', `content-add собеседника отклонён: ${line}`)
  if (!call.peerFullJid) return
  const again = condition === 'general-error' && xml('text', {}, RENEGOTIATING_REASON)
  const named = contents.map((content) =>
    xml('content', { creator: creatorOf(call, content), name: content.attrs.name }),
  )
  const parts = [xml('reason', {}, xml(condition), again), ...named]
  await notifyJingle(call.peerFullJid, call.session.id, 'content-reject', parts)
}

function refusalOf(call: Call, media: PeerMediaSession, contents: Element[]): Refusal | null {
  const { video, restart, negotiation } = call
  const [content] = contents
  if (!negotiation.remoteSet) return { line: 'звонок ещё не соединился', condition: 'failed-application' }
  if (!content || contents.length !== 1 || !isVideo(content) || !contentTransport(content))
    return { line: 'умеем добавить только одну видеосекцию', condition: 'unsupported-applications' }
  const { name } = content.attrs
  if (!name || liveMids(media.pc.remoteDescription?.sdp ?? '').includes(name) || video.content)
    return { line: 'видео уже есть или имя занято', condition: 'failed-application' }
  if (restart.turn || restart.offer) return { line: 'идёт перезапуск связи', condition: 'general-error' }
  if (video.contentAdd && contentAddGlare(call.role) === 'reject-theirs')
    return { line: 'встречное включение видео, прав инициатор', condition: 'failed-application' }
  return null
}

/** The peer turns its picture on in a call without one. */
export const takeContentAdd = (call: Call, jingle: Element): Promise<void> =>
  call.video.peerInOrder(() => considerContent(call, jingle))

async function considerContent(call: Call, jingle: Element): Promise<void> {
  const { media, video } = call
  const contents = jingle.getChildren('content')
  if (!media) return
  const isCurrent = () => isGoing(call) && call.media === media
  let refusal = refusalOf(call, media, contents)
  if (!refusal && video.starting) {
    // The initiator's leaves before his refusal: a peer who doesn't know of it would turn his camera off.
    video.yieldAsked = contentAddGlare(call.role) === 'yield-ours'
    for (const end = Date.now() + YIELD_WAIT_MS; video.starting && Date.now() < end;) await wait(YIELD_LOOK_MS)
    if (!isCurrent()) return
    refusal = refusalOf(call, media, contents)
  }
  if (refusal) return refuse(call, contents, refusal)
  if (video.contentAdd) {
    callReport('info', 'встречное включение видео – уступаем инициатору')
    await yieldAdd(call, true)
    if (!isCurrent()) return
  }
  if (media.pc.signalingState !== 'stable' || video.negotiating)
    return refuse(call, contents, { line: 'идёт другое согласование', condition: 'general-error' })

  video.negotiating = true
  try {
    await acceptContent(call, media, contents[0]!)
  } catch (error) {
    await media.rollback().catch(() => {}) // closed meanwhile
    video.content = undefined
    await refuse(call, contents, { line: errorText(error), condition: 'failed-application' })
  } finally {
    video.negotiating = false
  }
}

async function acceptContent(call: Call, media: PeerMediaSession, content: Element): Promise<void> {
  const { video, negotiation, role } = call
  const { remoteDescription, localDescription } = media.pc
  const remote = remoteDescription!.sdp
  const setup = restartSetup(remote, localDescription?.sdp) ?? 'actpass'
  const offer = addContentsToOffer(remote, [content], peerRole(call), setup, video.extensions)
  await media.setRemoteDescription({ type: 'offer', sdp: offer })
  const name = content.attrs.name!
  const senders = sendersOf(content)
  const transceiver = media.transceiverForMid(name)
  const own = ownVideoTrack(call)
  if (transceiver) {
    transceiver.direction = directionFromSenders(senders, role)
    if (own && sendersInclude(senders, role)) await transceiver.sender.replaceTrack(own)
  }
  const { sdp } = await media.createAnswer(VIDEO_GATHER_MS)
  if (!isGoing(call) || call.media !== media) return

  const creator = creatorOf(call, content)
  const answer = contentsForMids(sdp, role, [name], { creator, setup: sdpSetup(sdp) })
  video.content = { name, creator, mid: name }
  negotiation.mids.set(name, name)
  negotiation.mids.set('video', name)
  video.peerSends = sendersInclude(senders, peerRole(call))
  callReport('ok', 'собеседник включил видео (content-add) – принимаем')
  callReport('info', 'дорожки после content-add', media.transceiverSummary())
  noteVideo(call)
  const parts = [bundleGroup(liveMids(sdp)), ...answer]
  await notifyJingle(call.peerFullJid!, call.session.id, 'content-accept', parts)
  if (own && !sendersInclude(senders, role)) await dropOwnVideo(call, media)
}

/** The peer turned its picture on or off. Of ours it decides nothing. */
export async function takeContentModify(call: Call, jingle: Element): Promise<void> {
  const { video, media, role } = call
  const { content } = video
  if (!content || !media) {
    callReport('info', 'content-modify без видео в звонке – пропускаем')
    return
  }
  const changed = jingle.getChildren('content').find(({ attrs }) => attrs.name === content.name)
  if (!changed) return
  const senders = sendersOf(changed)
  video.peerSends = sendersInclude(senders, peerRole(call))
  // Both turned theirs on at once, and neither knew of the other's.
  if (!sendersInclude(senders, role) && ownVideoTrack(call)) void sendModify(call)
  const direction = media.transceiverForMid(content.mid)?.currentDirection
  if (video.peerSends && !directionReceives(direction ?? undefined)) await renegotiateDirection(call, content.mid)
  callReport('info', video.peerSends ? 'собеседник включил видео' : 'собеседник выключил видео')
  setState(call, { remoteVideo: video.peerSends })
}

export const takeContentRemove = (call: Call, jingle: Element): Promise<void> =>
  call.video.peerInOrder(() => dropContent(call, jingle))

async function dropContent(call: Call, jingle: Element): Promise<void> {
  const { video, media } = call
  const { content } = video
  if (!content || !media || !jingle.getChildren('content').some(({ attrs }) => attrs.name === content.name)) return
  video.content = undefined
  video.peerSends = false
  callReport('info', 'собеседник убрал видео (content-remove)')
  setState(call, { remoteVideo: false })
  await media.transceiverForMid(content.mid)?.sender.replaceTrack(null)
  await renegotiateDirection(call, content.mid)
  const own = ownVideoTrack(call)
  if (own) void addVideoContent(call, own) // it was on its way in the same section
}

/** A call that began with a picture. */
export function noteSessionVideo(call: Call, jingle: Element): void {
  const content = jingle.getChildren('content').find(isVideo)
  if (!content) return
  const { video, negotiation } = call
  const name = content.attrs.name || 'video'
  const creator = content.attrs.creator === 'responder' ? 'responder' : 'initiator'
  video.content = { name, creator, mid: midOfContent(negotiation.mids, name) }
  video.peerSends = sendersInclude(content.attrs.senders, peerRole(call))
  setState(call, { remoteVideo: video.peerSends })
}
