import { callMediaConstraints, CAMERA_SIZE } from '@/calls/devices/captureConstraints'
import { defaultCameraFacing } from '@/calls/devices/mediaDevices'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { notifyNativeCamera, primeCallPermissions } from '@/calls/sound/nativeCallAudio'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'

export type CameraSide = 'user' | 'environment'

const isLive = (track: MediaStreamTrack | null | undefined): track is MediaStreamTrack => track?.readyState === 'live'
const isSide = (side: unknown): side is CameraSide => side === 'user' || side === 'environment'

const stopAll = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())

/** The camera, also while the screen has its place. */
export function cameraTrack(session: PeerMediaSession): MediaStreamTrack | null {
  const shown = session.localStream?.getVideoTracks().find((track) => isLive(track) && track !== session.screenTrack)
  return shown ?? (isLive(session.cameraTrackBackup) ? session.cameraTrackBackup : null)
}

/** Tells an Android phone, in order and never the same twice. */
export function announceCamera(session: PeerMediaSession, on: boolean): void {
  if (on === session.cameraNotified || (on && session.isClosed)) return
  session.cameraNotified = on
  session.cameraNotify = session.cameraNotify.then(() => notifyNativeCamera(on)).catch(() => {})
}

/** Why no camera opened, for the user. */
function cameraErrorText(error: unknown): string {
  const name = error instanceof Error ? error.name : ''
  if (name === 'NotAllowedError' || name === 'SecurityError') return 'Нет доступа к камере'
  return name === 'NotFoundError' ? 'Камера не найдена' : 'Камера не открылась'
}

/** Not on a sender yet. Rejects with a text for the user. */
export async function openCamera(session: PeerMediaSession): Promise<MediaStreamTrack> {
  const present = cameraTrack(session)
  if (present) {
    present.enabled = true
    announceCamera(session, true)
    return present
  }
  if (!(await primeCallPermissions(true))) throw new Error('Нет доступа к камере. Разрешения -> Tremzor -> Камера')
  let stream: MediaStream
  try {
    const { video } = await callMediaConstraints(true)
    stream = await navigator.mediaDevices.getUserMedia({ video: video || true })
  } catch (error) {
    log.warn('webrtc', 'camera failed', error)
    throw new Error(cameraErrorText(error), { cause: error })
  }
  const [track] = stream.getVideoTracks()
  if (!track || session.isClosed) {
    stopAll(stream)
    throw new Error(track ? 'Звонок уже завершён' : 'Камера не ответила')
  }
  session.localStream ??= new MediaStream()
  // One that was unplugged, or taken by another program, would stay in the own picture.
  for (const ended of session.localStream.getVideoTracks()) if (!isLive(ended)) session.localStream.removeTrack(ended)
  session.localStream.addTrack(track)
  log.info('webrtc', 'camera opened', { label: track.label })
  announceCamera(session, true)
  return track
}

/** Puts the camera on a section of the call; while the screen is there, it waits aside. False without the section. */
export async function attachCamera(session: PeerMediaSession, mid: string, track: MediaStreamTrack): Promise<boolean> {
  const transceiver = session.transceiverForMid(mid)
  if (!transceiver) return false
  if (!session.isScreenSharing()) {
    await transceiver.sender.replaceTrack(track)
    return true
  }
  if (session.cameraTrackBackup !== track) session.cameraTrackBackup?.stop()
  session.cameraTrackBackup = track
  session.localStream?.removeTrack(track)
  return true
}

export async function dropCamera(session: PeerMediaSession): Promise<void> {
  const tracks = new Set(
    session.localStream?.getVideoTracks().filter((track) => isLive(track) && track !== session.screenTrack),
  )
  if (session.cameraTrackBackup) tracks.add(session.cameraTrackBackup)
  session.cameraTrackBackup = null
  announceCamera(session, false)
  for (const track of tracks) {
    const senders = session.pc.getSenders().filter((sender) => sender.track === track)
    track.stop()
    session.localStream?.removeTrack(track)
    await Promise.all(senders.map((sender) => sender.replaceTrack(session.arrivingScreen).catch(() => {})))
  }
  if (tracks.size > 0) log.info('webrtc', 'camera off')
}

export function currentFacing(session: PeerMediaSession): CameraSide {
  const reported = session.localStream?.getVideoTracks()[0]?.getSettings().facingMode
  return isSide(reported) ? reported : (session.facingSide ?? defaultCameraFacing())
}

/** Some cameras turn while they run. */
async function turnInPlace(track: MediaStreamTrack, side: CameraSide): Promise<boolean> {
  const before = track.getSettings().deviceId
  try {
    await track.applyConstraints({ facingMode: { exact: side } })
  } catch {
    return false
  }
  const { facingMode, deviceId } = track.getSettings()
  const moved = deviceId !== before
  return facingMode ? facingMode === side && (moved || !before) : Boolean(before && deviceId && moved)
}

/** The other side, or else the same one again: a phone may have only one. */
async function openSide(to: CameraSide, from: CameraSide): Promise<{ stream: MediaStream; side: CameraSide }> {
  const open = (facingMode: ConstrainDOMString) =>
    navigator.mediaDevices.getUserMedia({ video: { ...CAMERA_SIZE, facingMode } })
  try {
    return { stream: await open({ exact: to }), side: to }
  } catch {
    // Not every camera says which way it looks.
  }
  try {
    return { stream: await open({ ideal: to }), side: to }
  } catch (error) {
    return open({ ideal: from }).then(
      (stream) => ({ stream, side: from }),
      () => Promise.reject(error),
    )
  }
}

/** Between front and rear; answers the side reached. Rejects with a text for the user. */
export async function switchCamera(session: PeerMediaSession): Promise<CameraSide> {
  if (session.isScreenSharing()) throw new Error('Сейчас идёт показ экрана')
  const from = currentFacing(session)
  const to = from === 'user' ? 'environment' : 'user'
  const old = cameraTrack(session)
  if (old && (await turnInPlace(old, to))) {
    session.facingSide = to
    log.info('webrtc', 'camera switched in place', { from, to })
    return to
  }

  const sender = session.videoSender()
  old?.stop() // most phones open one camera at a time
  if (old) session.localStream?.removeTrack(old)
  let opened: Awaited<ReturnType<typeof openSide>>
  let track: MediaStreamTrack | undefined
  try {
    opened = await openSide(to, from)
    track = opened.stream.getVideoTracks()[0]
    if (!track) {
      stopAll(opened.stream)
      throw new Error('Вторая камера не ответила')
    }
  } catch (error) {
    await sender?.replaceTrack(null).catch(() => {})
    announceCamera(session, false)
    log.warn('webrtc', 'camera switch failed, camera off', { from, to, error: errorText(error) })
    throw new Error('Камера не открылась – включите её заново', { cause: error })
  }
  const { stream, side } = opened
  if (old) track.enabled = old.enabled
  if (session.isClosed) {
    stopAll(stream)
    throw new Error('Звонок завершён')
  }
  try {
    await sender?.replaceTrack(track)
  } catch (error) {
    stopAll(stream)
    throw error
  }
  session.localStream ??= new MediaStream()
  session.localStream.addTrack(track)
  session.facingSide = side
  log.info('webrtc', 'camera switched', { from, to: side })
  return side
}
