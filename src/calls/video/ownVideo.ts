import { errorText } from '@/core/errorText'
import type { DisplayCaptureOptions } from '@/core/ports'
import type { Call } from '@/calls/lifecycle/call'
import { currentCall, isGoing, toast } from '@/calls/lifecycle/currentCall'
import type { CameraSide } from '@/calls/peer/camera'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import { directionSends, sendersFor } from '@/calls/sdp/directions'
import { addVideoContent, cancelContentAdd, VIDEO_UNSUPPORTED } from '@/calls/video/addVideoContent'
import { dropScreen, ownVideoTrack, stopVideoTrack, tellOwnVideo } from '@/calls/video/ownTracks'
import { renegotiateDirection, sendModify } from '@/calls/video/videoDirection'

/* The user's camera and screen. Both go out in the one picture of the call, the screen in place of the camera. */

const BUSY = 'Видео уже включается – попробуйте через пару секунд'

const isConnected = ({ negotiation }: Call) => negotiation.remoteSet && negotiation.localSent
const isAdding = ({ video }: Call) => video.contentAdd !== undefined || video.starting

/** The peer hears that we send now; where the section didn't let us, both sides change it first. */
async function announceVideo(call: Call): Promise<void> {
  const { video, media, role } = call
  if (!video.content || !media) return
  const senders = sendersFor(role, true, video.peerSends)
  const agreed = media.transceiverForMid(video.content.mid)?.currentDirection
  if (agreed && !directionSends(agreed)) await renegotiateDirection(call, video.content.mid, senders)
  await sendModify(call)
}

/** Turns the own camera on or off. Never rejects: what fails is told to the user. */
export async function setCamOn(on: boolean): Promise<void> {
  const call = currentCall()
  if (!call?.media || !call.peerFullJid || !isGoing(call)) return
  try {
    if (on) await turnCameraOn(call, call.media)
    else await turnCameraOff(call, call.media)
  } catch (error) {
    const message = errorText(error)
    callReport('warn', 'камера не переключилась', message)
    toast(message || 'Камера не включилась')
  }
  tellOwnVideo(call)
}

async function turnCameraOn(call: Call, media: PeerMediaSession): Promise<void> {
  const { video } = call
  if (isAdding(call)) return
  if (!isConnected(call)) return toast('Камера включится, когда звонок соединится')
  if (!video.content && video.unsupported) return toast(VIDEO_UNSUPPORTED)
  if (video.cameraOpening) return
  video.cameraOpening = true
  let track: MediaStreamTrack
  try {
    track = await media.openCamera()
  } finally {
    video.cameraOpening = false
  }
  if (!isGoing(call) || call.media !== media || media.isClosed) return stopVideoTrack(call, media, track)
  tellOwnVideo(call)
  if (video.content) {
    await media.attachCamera(video.content.mid, track)
    callReport('info', 'камера включена – content-modify')
    await announceVideo(call)
  } else if (!isAdding(call)) await addVideoContent(call, track)
}

/** Between front and rear; answers the side reached. Rejects with a text for the user; then the camera is off. */
export async function switchCamera(): Promise<CameraSide> {
  const call = currentCall()
  if (!call?.media) throw new Error('Звонка нет – камеру не сменить')
  try {
    return await call.media.switchCamera()
  } catch (error) {
    void withdrawVideo(call, 'камера не открылась') // the peer must not look at an empty picture
    throw error
  } finally {
    tellOwnVideo(call)
  }
}

async function turnCameraOff(call: Call, media: PeerMediaSession): Promise<void> {
  const { video } = call
  if (video.starting) video.token++
  if (video.contentAdd) await cancelContentAdd(call, 'камеру выключили, не дождавшись ответа')
  await media.dropCamera()
  if (!video.content) return
  callReport('info', 'камера выключена – content-modify')
  await sendModify(call)
}

/** Why the screen can't be shown now, for the user. */
export function screenShareBlocked(): string | null {
  const call = currentCall()
  if (!call?.media || !call.peerFullJid) return 'Звонок ещё не начался'
  const { video, media } = call
  if (!isConnected(call)) return 'Экран можно показать, когда звонок соединится'
  if (media.isScreenSharing()) return null
  if (!video.content && video.unsupported) return 'У собеседника показ экрана не поддерживается – остаёмся в голосе'
  return isAdding(call) ? BUSY : null
}

/** True once the screen goes out to the peer. */
export async function startScreenShare(options: Partial<DisplayCaptureOptions> = {}): Promise<boolean> {
  const call = currentCall()
  const media = call?.media
  if (!call || !media) return false
  const blocked = screenShareBlocked()
  if (blocked) {
    toast(blocked)
    return false
  }
  try {
    return await showScreen(call, media, options)
  } catch (error) {
    callReport('warn', 'экран не показан', errorText(error))
    await dropScreen(call, media)
    return false
  } finally {
    tellOwnVideo(call)
  }
}

async function showScreen(
  call: Call,
  media: PeerMediaSession,
  options: Partial<DisplayCaptureOptions>,
): Promise<boolean> {
  const { video } = call
  const hadVideo = ownVideoTrack(call) !== null
  if (!(await media.startScreenShare(options, video.content?.mid))) return false
  if (!isGoing(call) || call.media !== media) {
    await media.stopScreenShare()
    return false
  }
  video.screenShared = true
  const needsSection = media.screenNeedsSection()
  if (needsSection && (isAdding(call) || video.content)) {
    callReport('warn', 'экран не встал: видео уже согласуется')
    await dropScreen(call, media)
    toast(BUSY)
    return false
  }
  if (needsSection) {
    callReport('info', 'показ экрана в голосовом звонке – content-add')
    await addVideoContent(call, media.outgoingVideoTrack()!)
    return media.isScreenSharing()
  }
  if (video.content && !hadVideo) {
    callReport('info', 'показ экрана – content-modify')
    await announceVideo(call)
  }
  return true
}

export async function stopScreenShare(): Promise<void> {
  const call = currentCall()
  if (!call?.media) return
  await call.media.stopScreenShare()
  await afterScreen(call)
}

/** The system, or whoever was shown, ended the capture. */
export function onScreenEnded(call: Call): void {
  callReport('info', 'показ экрана остановлен в системе')
  void afterScreen(call)
}

async function afterScreen(call: Call): Promise<void> {
  const { video, media } = call
  if (!media) return
  video.screenShared = media.isScreenSharing()
  await withdrawVideo(call, 'показ экрана остановлен')
  tellOwnVideo(call)
}

/** The peer hears that no picture comes any more, unless there is another one. */
async function withdrawVideo(call: Call, why: string): Promise<void> {
  const { video } = call
  if (ownVideoTrack(call)) return
  if (video.starting) video.token++
  if (video.contentAdd) await cancelContentAdd(call, why)
  else if (video.content) {
    callReport('info', `${why} – content-modify`)
    await sendModify(call)
  }
}
