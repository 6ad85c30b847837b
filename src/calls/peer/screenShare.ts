import { DisplayCaptureError } from '@/calls/capture/captureErrors'
import { stopCaptureTrack } from '@/calls/capture/captureTracks'
import { startDisplayCapture } from '@/calls/capture/displayCapture'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { mixScreenAudio, type ScreenAudioMix } from '@/calls/peer/screenAudioMix'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import type { DisplayCaptureOptions } from '@/core/ports'

const isLive = (track: MediaStreamTrack | null | undefined): track is MediaStreamTrack => track?.readyState === 'live'

/** While one opens, another request waits for the same. */
export function startScreenShare(
  session: PeerMediaSession,
  options: Partial<DisplayCaptureOptions>,
  mid: string | undefined,
): Promise<boolean> {
  if (session.screenOpening) return session.screenOpening
  const request = ++session.screenRequest
  const isCurrent = () => !session.isClosed && session.screenRequest === request
  const opening = openScreenShare(session, { audio: false, frameRate: 30, ...options }, mid, isCurrent).finally(() => {
    if (session.screenOpening === opening) session.screenOpening = null
  })
  session.screenOpening = opening
  return opening
}

async function openScreenShare(
  session: PeerMediaSession,
  options: DisplayCaptureOptions,
  mid: string | undefined,
  isCurrent: () => boolean,
): Promise<boolean> {
  session.lastScreenError = null
  let captured: MediaStreamTrack[] = []
  const drop = () => {
    captured.forEach(stopCaptureTrack)
    log.info('webrtc', 'screen share dropped: call closed')
    return false
  }
  try {
    captured = (await startDisplayCapture(options, isCurrent)).getTracks()
    if (!isCurrent()) return drop()
    const video = captured.find(({ kind }) => kind === 'video')
    const sound = options.audio ? captured.find(({ kind }) => kind === 'audio') : undefined
    for (const track of captured) if (track !== video && (track !== sound || !video)) stopCaptureTrack(track)
    if (!video) return false
    if (options.contentHint) video.contentHint = options.contentHint

    const sender = session.videoSender(mid)
    const carried = sender?.track
    if (carried && carried !== session.screenTrack) session.cameraTrackBackup = carried
    session.arrivingScreen = video
    try {
      await sender?.replaceTrack(video)
    } finally {
      session.arrivingScreen = null
    }
    if (!isCurrent()) {
      // Whoever stopped it meanwhile couldn't know that the sender already had the screen.
      if (!session.isClosed) await sender?.replaceTrack(carried ? session.cameraTrack() : null)
      return drop()
    }

    const switched = takeScreenTrack(session, video)
    void session.tuneSenders()
    await detachScreenAudio(session)
    if (sound) await attachScreenAudio(session, sound)
    if (!isCurrent()) {
      if (sound && session.screenAudio?.system === sound) await detachScreenAudio(session)
      return false
    }
    if (sound && !session.screenAudio) {
      await stopScreenShare(session)
      throw new DisplayCaptureError(
        'DISPLAY_AUDIO_SEND_FAILED',
        'Звук устройства не подключился к звонку. Показ остановлен – попробуйте ещё раз.',
      )
    }
    const details = { audio: Boolean(sound), inSection: Boolean(sender) }
    log.info('webrtc', switched ? 'screen share switched' : 'screen share started', details)
    return true
  } catch (error) {
    if (!captured.some((track) => track === session.screenTrack)) captured.forEach(stopCaptureTrack)
    log.error('webrtc', 'screen share failed', error)
    if (error instanceof DisplayCaptureError) session.lastScreenError = errorText(error)
    return false
  }
}

/** The picture of the local stream; answers whether it takes another screen's place. */
function takeScreenTrack(session: PeerMediaSession, video: MediaStreamTrack): boolean {
  const previous = session.screenTrack
  const stream = (session.localStream ??= new MediaStream())
  for (const track of stream.getVideoTracks()) {
    if (track !== previous && isLive(track)) session.cameraTrackBackup ??= track
    stream.removeTrack(track)
  }
  stream.addTrack(video)
  session.screenTrack = video
  video.onended = () => {
    if (session.screenTrack === video) void endScreenShare(session)
  }
  if (!previous) return false
  previous.onended = null
  stopCaptureTrack(previous)
  return true
}

/** The screen ended without a word from us. */
async function endScreenShare(session: PeerMediaSession): Promise<void> {
  await stopScreenShare(session)
  if (!session.isClosed) session.hooks.onScreenEnded?.()
}

const microphone = ({ localStream }: PeerMediaSession) => localStream?.getAudioTracks().find(isLive)

/** Lets the screen's sound join the voice, on the microphone's sender. */
async function attachScreenAudio(session: PeerMediaSession, system: MediaStreamTrack): Promise<void> {
  const mic = microphone(session)
  const sender = mic && session.pc.getSenders().find(({ track }) => track === mic)
  const mix = mic && sender ? await mixScreenAudio(mic, system, session.audioContextFactory) : null
  const giveUp = () => {
    mix?.close()
    stopCaptureTrack(system)
  }
  if (session.isClosed) return giveUp()
  if (!mic || !sender || !mix) {
    log.warn('webrtc', 'screen audio skipped', { mic: Boolean(mic), sender: Boolean(sender) })
    return giveUp()
  }
  try {
    await sender.replaceTrack(mix.track)
  } catch (error) {
    log.warn('webrtc', 'screen audio not sent', error)
    return giveUp()
  }
  if (session.isClosed) return giveUp()
  session.screenAudio = { system, mix, mic, sender }
  system.onended = () => {
    if (session.screenAudio?.system === system) void endScreenShare(session)
  }
  const present = microphone(session)
  if (present && present !== mic) await replaceInMix(session, session.screenAudio, present)
}

/**
 * A new mix of another microphone and the shown screen's sound, unless that ends meanwhile. `old`: whether the user is
 * heard is still told by this one.
 */
export async function replaceInMix(
  session: PeerMediaSession,
  before: ScreenAudioMix,
  mic: MediaStreamTrack,
  old = mic,
): Promise<void> {
  const { system, sender } = before
  const isWanted = () => !session.isClosed && session.screenAudio === before
  const mix = await mixScreenAudio(mic, system, session.audioContextFactory)
  let sent = false
  try {
    if (!isWanted()) return
    mic.enabled = old.enabled
    await sender.replaceTrack(mix?.track ?? mic)
    sent = isWanted()
  } finally {
    if (!sent) mix?.close()
  }
  if (!sent) return
  session.screenAudio = mix && { system, mix, mic, sender }
  before.mix.close()
  if (mix) return
  system.onended = null
  stopCaptureTrack(system)
  await endScreenShare(session)
}

async function detachScreenAudio(session: PeerMediaSession): Promise<void> {
  const audio = session.screenAudio
  if (!audio) return
  session.screenAudio = null
  audio.system.onended = null
  if (!session.isClosed)
    try {
      await audio.sender.replaceTrack(microphone(session) ?? null)
    } catch (error) {
      log.warn('webrtc', 'mic restore after screen audio failed', error)
    }
  audio.mix.close()
  stopCaptureTrack(audio.system)
}

/** The camera that was sent before comes back. */
export async function stopScreenShare(session: PeerMediaSession): Promise<void> {
  session.screenRequest++
  session.screenOpening = null
  const screen = session.screenTrack
  session.screenTrack = null
  const camera = isLive(session.cameraTrackBackup) ? session.cameraTrackBackup : null
  session.cameraTrackBackup = null
  const sender = screen && session.pc.getSenders().find(({ track }) => track === screen)
  if (screen) {
    screen.onended = null
    stopCaptureTrack(screen)
    session.localStream?.removeTrack(screen)
  }
  if (camera) session.localStream?.addTrack(camera)
  await detachScreenAudio(session)
  if (session.isClosed) return
  try {
    await sender?.replaceTrack(camera)
    void session.tuneSenders()
  } catch (error) {
    log.warn('webrtc', 'restore camera after screen failed', error)
  }
  if (screen) log.info('webrtc', 'screen share stopped')
}
