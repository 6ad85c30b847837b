import { errorText } from '@/core/errorText'
import { notifyJingle, requestJingle } from '@/calls/jingle/sendJingle'
import { type Call, callTimer, peerRole } from '@/calls/lifecycle/call'
import { isGoing, setState, toast } from '@/calls/lifecycle/currentCall'
import type { PeerMediaSession, SdpText } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import { sendersInclude } from '@/calls/sdp/directions'
import { contentAcceptAnswerSdp, liveMids } from '@/calls/sdp/editSdp'
import { contentDescription } from '@/calls/sdp/jingleToSdp'
import { readSdp } from '@/calls/sdp/readSdp'
import { actionUnsupported, contentAddWait, isRenegotiatingReason, restartSetup } from '@/calls/sdp/restartRules'
import { bundleGroup, contentsForMids } from '@/calls/sdp/sdpToJingle'
import { dropOwnVideo, ownVideoTrack, stopVideoTrack } from '@/calls/video/ownTracks'
import { joinVideo, untilStable, VIDEO_GATHER_MS } from '@/calls/video/videoDirection'
import type { PendingContentAdd } from '@/calls/video/videoState'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/* The first own picture of a voice call: it is offered to the peer as a content of its own. */

export const VIDEO_UNSUPPORTED = 'У собеседника видео не поддерживается'
const VIDEO_DECLINED = 'Собеседник не принял видео'
const VIDEO_NO_ANSWER = 'Собеседник не ответил на видео'
export const TRY_AGAIN = 'Видео не включилось – попробуйте ещё раз'

const STABLE_WAIT_MS = 3000
const MAX_RETRIES = 2
const RETRY_MS = 3000

export async function addVideoContent(call: Call, track: MediaStreamTrack): Promise<void> {
  const { media, video } = call
  if (!media || !call.peerFullJid || video.contentAdd || video.starting) return
  video.yieldAsked = false
  const token = (video.starting = ++video.token)
  const isStale = () => video.token !== token || !isGoing(call) || call.media !== media
  try {
    const stable = await untilStable(call, STABLE_WAIT_MS)
    if (video.yieldAsked && !isStale()) return // the track goes out with the peer's content
    if (!stable || isStale()) {
      await stopVideoTrack(call, media, track)
      if (!isStale()) toast(TRY_AGAIN)
      return
    }
    if (!video.content) return await offerContent(call, media, track, isStale)
  } finally {
    if (video.starting === token) video.starting = 0
    video.stepEnds.tell()
  }
  await joinVideo(call, track) // the peer's came meanwhile
}

/** The peer's answer to our offer, written into its description that is in force. */
function answerTo(call: Call, media: PeerMediaSession, contents: Element[]): SdpText {
  const { localDescription, remoteDescription, currentLocalDescription } = media.pc
  const remoteSdp = remoteDescription?.sdp ?? ''
  const sdp = contentAcceptAnswerSdp({
    offerSdp: localDescription?.sdp ?? '',
    remoteSdp,
    contents,
    peerRole: peerRole(call),
    setup: restartSetup(remoteSdp, currentLocalDescription?.sdp) ?? 'active',
  })
  return { type: 'answer', sdp }
}

/**
 * Ends our offer with an answer that takes nothing new. After a rollback Chromium would show no meter how loud the peer
 * is, and would keep the section's place for a dropped transceiver: no later picture of ours would get one.
 */
export async function endOwnOffer(call: Call, media: PeerMediaSession): Promise<void> {
  try {
    if (media.pc.signalingState === 'have-local-offer') await media.setRemoteDescription(answerTo(call, media, []))
  } catch {
    await media.rollback().catch(() => {}) // closed meanwhile
  }
}

async function takeBack(call: Call, media: PeerMediaSession, transceiver: RTCRtpTransceiver): Promise<void> {
  for (const { extmaps } of readSdp(media.pc.localDescription?.sdp ?? '').sections)
    for (const { id, uri } of extmaps) call.video.extensions.set(id, uri)
  media.dropTransceiver(transceiver)
  await endOwnOffer(call, media)
  call.video.negotiating = false
}

async function offerContent(
  call: Call,
  media: PeerMediaSession,
  track: MediaStreamTrack,
  isStale: () => boolean,
): Promise<void> {
  const { video, session } = call
  video.negotiating = true
  const transceiver = media.addVideoTransceiver(track, 'sendrecv')
  let offerSdp: string
  try {
    offerSdp = (await media.renegotiationOffer(VIDEO_GATHER_MS)).sdp
  } catch (error) {
    await takeBack(call, media, transceiver)
    await stopVideoTrack(call, media, track)
    throw error
  }
  if (video.yieldAsked && !isStale()) return takeBack(call, media, transceiver)
  if (isStale()) {
    await takeBack(call, media, transceiver)
    return stopVideoTrack(call, media, track)
  }
  const name = transceiver.mid ?? ''
  const [content] = contentsForMids(offerSdp, call.role, [name], { creator: call.role, senders: 'both' })
  if (!content) {
    await takeBack(call, media, transceiver)
    await stopVideoTrack(call, media, track)
    return toast(TRY_AGAIN)
  }

  const { ms, silenceMeansUnsupported } = contentAddWait(call.peerFullJid!)
  let heard = false
  const stopTimer = callTimer(call, ms, () => {
    const unsupported = heard && silenceMeansUnsupported
    const notice = unsupported ? VIDEO_UNSUPPORTED : VIDEO_NO_ANSWER
    void abandonAdd(call, 'нет ответа на content-add', notice, unsupported)
  })
  const pending: PendingContentAdd = { name, transceiver, stopTimer }
  video.abandoned.delete(name)
  video.contentAdd = pending
  video.starting = 0
  setState(call, { videoPending: true })
  callReport('info', 'включаем видео: content-add', name)
  const group = bundleGroup(liveMids(offerSdp))
  const answer = await requestJingle(call.peerFullJid!, session.id, 'content-add', [group, content])
  if (video.contentAdd !== pending) return
  if (answer.ok) {
    heard = true
    callReport('info', 'собеседник получил content-add, ждём content-accept')
  } else if (answer.tieBreak) {
    callReport('info', 'встречное включение видео – уступаем инициатору')
    await yieldAdd(call, true)
    retrySoon(call)
  } else {
    // Any other failure is due to the server connection.
    const unsupported = actionUnsupported(answer.cond, answer.app)
    const notice = unsupported ? VIDEO_UNSUPPORTED : TRY_AGAIN
    await failAdd(call, `отказ на content-add (${answer.cond})`, notice, unsupported)
  }
}

function takePending(call: Call): PendingContentAdd | undefined {
  const { contentAdd } = call.video
  contentAdd?.stopTimer()
  call.video.contentAdd = undefined
  if (contentAdd) setState(call, { videoPending: false })
  call.video.stepEnds.tell()
  return contentAdd
}

async function failAdd(call: Call, line: string, notice?: string, unsupported = false): Promise<boolean> {
  const pending = takePending(call)
  const { media, video } = call
  if (!pending || !media) return false
  callReport('warn', line)
  const { track } = pending.transceiver.sender
  await takeBack(call, media, pending.transceiver)
  if (track) await stopVideoTrack(call, media, track)
  if (unsupported) video.unsupported = true
  if (notice) toast(notice)
  return true
}

/**
 * Settles once it has left: a broken server connection must not keep the restart of the connection waiting for an
 * answer.
 */
async function sendRemove(call: Call, name: string): Promise<void> {
  if (!call.peerFullJid) return
  const content = xml('content', { creator: call.role, name })
  await notifyJingle(call.peerFullJid, call.session.id, 'content-remove', [content])
}

async function abandonAdd(call: Call, line: string, notice?: string, unsupported = false): Promise<void> {
  const name = call.video.contentAdd?.name
  if (name === undefined) return
  call.video.abandoned.add(name)
  await failAdd(call, line, notice, unsupported)
  callReport('info', 'своё предложение видео отозвано (content-remove)', name)
  await sendRemove(call, name)
}

/** Takes an own picture back that the peer hasn't answered yet. */
export const cancelContentAdd = (call: Call, reason: string): Promise<void> =>
  abandonAdd(call, `видео отменено: ${reason}`)

/** The peer's content goes first; our picture stays on and joins it. */
export async function yieldAdd(call: Call, remember: boolean): Promise<void> {
  const pending = takePending(call)
  const { media, video } = call
  if (!pending || !media) return
  if (remember) video.yielded.add(pending.name)
  await takeBack(call, media, pending.transceiver)
}

function retrySoon(call: Call): void {
  const { video, media } = call
  if (!media) return
  if (video.retries >= MAX_RETRIES) {
    callReport('warn', 'видео не согласовалось после повторов')
    void dropOwnVideo(call, media).then(() => call.media === media && toast(TRY_AGAIN))
    return
  }
  video.retries++
  const { token } = video
  callTimer(call, RETRY_MS, () => {
    const track = ownVideoTrack(call)
    const free = !video.content && !video.contentAdd && !video.starting
    if (call.media === media && video.token === token && free && track) void addVideoContent(call, track)
  })
}

const isVideo = (content: Element) => contentDescription(content)?.attrs.media === 'video'

/** The peer takes our picture. */
export async function takeContentAccept(call: Call, jingle: Element): Promise<void> {
  const { video, media, negotiation } = call
  const pending = video.contentAdd
  const contents = jingle.getChildren('content')
  // Withdrawn before the peer took it, or given up for his own, which he has withdrawn himself since.
  const isGivenUp = (name = '') => video.abandoned.delete(name) || video.yielded.delete(name)
  const late = contents.filter(({ attrs }) => attrs.name !== pending?.name && isGivenUp(attrs.name))
  for (const { attrs } of late) {
    callReport('info', 'content-accept на отозванное видео – content-remove')
    void sendRemove(call, attrs.name!)
    if (pending) pending.isBlocked = true
  }
  if (!pending || !media) {
    if (late.length === 0) callReport('info', 'content-accept без нашего content-add – пропускаем')
    return
  }
  const left = contents.filter((content) => !late.includes(content))
  const accepted = left.find(({ attrs }) => attrs.name === pending.name) ?? left.find(isVideo)
  if (!accepted) {
    if (late.length === 0) callReport('warn', 'content-accept без нашей видеосекции – пропускаем')
    return
  }

  pending.stopTimer()
  video.contentAdd = undefined
  try {
    await media.setRemoteDescription(answerTo(call, media, [accepted]))
  } catch (error) {
    video.contentAdd = pending
    await abandonAdd(call, `ответ на видео не применился: ${errorText(error)}`, TRY_AGAIN)
    return
  } finally {
    video.negotiating = false
  }
  const { name: mid } = pending
  const name = accepted.attrs.name || mid
  video.retries = 0
  video.content = { name, creator: call.role, mid }
  negotiation.mids.set(name, mid)
  negotiation.mids.set('video', mid)
  video.peerSends = sendersInclude(accepted.attrs.senders, peerRole(call))
  callReport('ok', 'собеседник принял видео (content-accept)')
  callReport('info', 'дорожки после content-accept', media.transceiverSummary())
  noteVideo(call, { videoPending: false })
  video.stepEnds.tell()
}

/** The call has a picture now, and maybe the peer's. */
export function noteVideo(call: Call, more: { videoPending?: boolean } = {}): void {
  const { media } = call.session
  const kinds = media.includes('video') ? media : [...media, 'video' as const]
  setState(call, { media: kinds, remoteVideo: call.video.peerSends, ...more })
}

export async function takeContentReject(call: Call, jingle: Element): Promise<void> {
  const { video } = call
  const names = jingle.getChildren('content').map(({ attrs }) => attrs.name ?? '')
  const hadYielded = names.filter((name) => video.yielded.delete(name)).length > 0
  for (const name of names) video.abandoned.delete(name)
  if (!video.contentAdd || !names.includes(video.contentAdd.name)) {
    if (!hadYielded) callReport('info', 'content-reject не по нашему content-add – пропускаем')
    return
  }
  if (isRenegotiatingReason(jingle.getChild('reason')?.getChildText('text') ?? '')) {
    callReport('info', 'content-reject: у собеседника другое согласование – повторим')
    await yieldAdd(call, false)
    retrySoon(call)
  } else if (video.contentAdd.isBlocked) {
    callReport('info', 'content-reject: прежнее видео ещё стояло у собеседника – предлагаем снова')
    await yieldAdd(call, false)
    const track = ownVideoTrack(call)
    if (track) await addVideoContent(call, track)
  } else await failAdd(call, 'собеседник отклонил видео (content-reject)', VIDEO_DECLINED)
}
