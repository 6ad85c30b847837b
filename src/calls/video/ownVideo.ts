import { errorText, userErrorText } from '@/core/errorText'
import type { DisplayCaptureOptions } from '@/core/ports'
import { type Call, untilOver } from '@/calls/lifecycle/call'
import { currentCall, isGoing, toast } from '@/calls/lifecycle/currentCall'
import type { CameraSide } from '@/calls/peer/camera'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import { addVideoContent, cancelContentAdd, TRY_AGAIN, VIDEO_UNSUPPORTED } from '@/calls/video/addVideoContent'
import { dropScreen, ownVideoTrack, stopVideoTrack, tellOwnVideo } from '@/calls/video/ownTracks'
import { announceVideo, joinVideo, sendModify } from '@/calls/video/videoDirection'

/* The user's camera and screen. Both go out in the one picture of the call, the screen in place of the camera. */

const BUSY = 'Видео уже включается – попробуйте через пару секунд'

const isConnected = ({ negotiation }: Call) => negotiation.remoteSet && negotiation.localSent
const isAdding = ({ video }: Call) => video.contentAdd !== undefined || video.starting > 0

/** Turns the own camera on or off. Never rejects: what fails is told to the user. */
export async function setCamOn(on: boolean): Promise<void> {
  const call = currentCall()
  if (!call?.media || !call.peerFullJid || !isGoing(call)) return
  call.video.cameraWanted = on
  try {
    if (on) await turnCameraOn(call, call.media)
    else await turnCameraOff(call, call.media)
  } catch (error) {
    callReport('warn', 'камера не переключилась', errorText(error))
    toast(TRY_AGAIN)
  }
  tellOwnVideo(call)
}

/** Settles when the next step with a picture of ours has ended, or the call. */
const stepOver = (call: Call): Promise<void> =>
  new Promise((resolve) => {
    const ignore = call.video.stepEnds.subscribe(() => over())
    const over = untilOver(call, () => {
      ignore()
      resolve()
    })
  })

async function turnCameraOn(call: Call, media: PeerMediaSession): Promise<void> {
  const { video } = call
  const isGivenUp = () => video.starting > 0 && video.starting !== video.token
  const isForScreen = () => isAdding(call) && !media.cameraTrack()
  while (isGoing(call) && video.cameraWanted && (isGivenUp() || isForScreen())) await stepOver(call)
  if (!video.cameraWanted || !isGoing(call) || isAdding(call)) return
  if (!isConnected(call)) return toast('Камера включится, когда звонок соединится')
  if (!video.content && video.unsupported) return toast(VIDEO_UNSUPPORTED)
  if (video.cameraOpening) return
  video.cameraOpening = true
  let track: MediaStreamTrack
  try {
    track = await media.openCamera()
  } catch (error) {
    callReport('warn', 'камера не открылась', errorText(error))
    if (isGoing(call)) toast(userErrorText(error)) // whoever has hung up no longer wants it
    return
  } finally {
    video.cameraOpening = false
  }
  const isUseless = !isGoing(call) || call.media !== media || media.isClosed || !video.cameraWanted
  if (isUseless) return stopVideoTrack(call, media, track)
  tellOwnVideo(call)
  if (video.content) {
    callReport('info', 'камера включена – content-modify')
    await joinVideo(call, track)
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
  // Both begin at once: a camera that is turned on again meanwhile stays.
  const dropped = media.dropCamera()
  tellOwnVideo(call) // on a bad server connection the peer's answer may take long
  if (video.contentAdd) await cancelContentAdd(call, 'камеру выключили, не дождавшись ответа')
  await dropped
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

/** The picture goes out all the same. */
const NO_SCREEN_SOUND = 'Устройство не передало звук демонстрации'

/** True once the screen goes out to the peer. While one starts, another request waits for the same. */
export async function startScreenShare(options: Partial<DisplayCaptureOptions> = {}): Promise<boolean> {
  const call = currentCall()
  if (!call?.media) return false
  const { video, media } = call
  const starting = (video.screenStarting ??= tryScreenShare(call, media, options))
  try {
    return await starting
  } finally {
    if (video.screenStarting === starting) video.screenStarting = undefined
  }
}

async function tryScreenShare(
  call: Call,
  media: PeerMediaSession,
  options: Partial<DisplayCaptureOptions>,
): Promise<boolean> {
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
  const camera = media.cameraTrack()
  if (!(await media.startScreenShare(options, video.content?.mid))) {
    // The one that was shown before may have ended with it.
    if (isGoing(call) && video.screenShared && !media.isScreenSharing()) await afterScreen(call)
    return false
  }
  if (!isGoing(call) || call.media !== media) {
    await media.stopScreenShare()
    return false
  }
  video.screenShared = true
  if (options.audio && !media.screenAudio) toast(NO_SCREEN_SOUND)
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
  // A camera that went off while the user chose what to show has told the peer that no picture comes any more.
  const isExpected = hadVideo && media.cameraTrack() === camera
  if (video.content && !isExpected) {
    callReport('info', 'показ экрана – content-modify')
    await announceVideo(call)
  }
  return true
}

export async function stopScreenShare(): Promise<void> {
  const call = currentCall()
  if (!call?.media) return
  call.video.screenStarting = undefined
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
  tellOwnVideo(call)
  await withdrawVideo(call, 'показ экрана остановлен')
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
