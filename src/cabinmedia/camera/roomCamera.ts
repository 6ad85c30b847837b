/*
 * Runs the user's camera in the room he has entered: opening, closing, choosing and flipping work
 * on the same state, the camera fields of his stay. A new track is stored there first, then handed
 * to the connected members, and after that announced by presence. A request to open or close
 * raises a counter in the stay, and work that waited on a device or a member gives up once its
 * number is no longer the latest. Turning off sends a black track in place of the picture. What
 * the user turned to is kept outside the stay and outlasts it.
 */
import { blackVideoTrack, stopBlackVideoTrack } from '@/cabinmedia/camera/blackTrack'
import { CabinCameraCaptureError, emitCameraEvent, toCameraError } from '@/cabinmedia/camera/cameraErrors'
import { cameraQuality, openCameraStream, qualityConstraints, videoTrackOf } from '@/cabinmedia/camera/openCamera'
import { liveCamera } from '@/cabinmedia/camera/outboundVideo'
import { cabinScreenState, setCabinSelfSignals } from '@/cabinmedia/state/cabinMediaState'
import { enteredStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import { resendPresence } from '@/cabinmedia/voice/resendPresence'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice, onRoomCall } from '@/cabinmedia/voice/voiceEvents'
import { defaultCameraFacing, isAndroidPage, isPhoneLikePage } from '@/calls/devices/mediaDevices'
import type { CameraSide } from '@/calls/peer/camera'
import { notifyNativeCamera, primeCallPermissions } from '@/calls/sound/nativeCallAudio'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'
import { taskQueue } from '@/core/taskQueue'

/** Phones have a side for each direction, with several cameras each; elsewhere one camera comes after the other. */
type Aim = { side: CameraSide } | { device: string }
/** What the user turned to; null: his choice in the settings. */
let aim: Aim | null = null
const inOrder = taskQueue()

export const isCameraOn = (): boolean => {
  const stay = enteredStay()
  return stay !== null && liveCamera(stay) !== null
}

/**
 * The state is read when the task's turn comes, not when it is queued, so quick switches end with
 * the latest one. A failure is swallowed, so that it can't fail the switch that waits for it.
 */
const syncNativeCamera = (): Promise<void> => inOrder(() => notifyNativeCamera(isCameraOn())).catch(() => {})

/** Tells screens and the next presence what the user sends. */
function publishCameraSignals(stay: Stay): void {
  setCabinSelfSignals({ mic: stay.micOn, deaf: cabinScreenState().self.deaf, cam: liveCamera(stay) !== null })
  emitVoice()
}

function warnOldVersionPeers(count: number): void {
  if (count > 0)
    showToast(
      count === 1
        ? 'Один человек на старой версии – камеру он не увидит'
        : 'Часть людей на старой версии – камеру они не увидят',
    )
}

/** Answers how many members can't get the picture. Whoever is still being connected gets it with his connection. */
async function bindCameraTrack(stay: Stay, track: MediaStreamTrack | null, isCurrent: () => boolean): Promise<number> {
  let missed = 0
  // A copy, since members can come and go during the waits.
  const peers = [...stay.peers.values()]
  for (const { webrtc, state } of peers) {
    if (!isCurrent()) break
    const taken = track !== null && (await webrtc.replaceOutboundVideo(track).catch(() => false))
    // A member without an active connection isn't counted: with two active ones and a connecting
    // one that all refuse, the answer is 2.
    if (!taken && state === 'active') missed++
  }
  return missed
}

const qualityFor = ({ peers }: Stay) => cameraQuality(Math.max(1, peers.size), isAndroidPage())

/** More members, more pictures to encode: the size follows their number while the camera runs. */
function followPeerCount(stay: Stay, track: MediaStreamTrack): void {
  // Only a change of size is passed on: elsewhere than on Android, going from 3 members to 4 takes
  // the width from 1280 to 640, while going from 4 to 5 changes nothing.
  let { width } = qualityFor(stay)
  const stop = onRoomCall(() => {
    // The next track has a listener of its own; this one ends at the first call after the change.
    if (stay.camera.track !== track) return stop()
    const quality = qualityFor(stay)
    if (quality.width === width) return
    width = quality.width
    track
      .applyConstraints(qualityConstraints(quality))
      .catch((error: unknown) => log.warn('call', '[room] camera', error))
  })
}

/**
 * From here on, connections made later take up the new track through liveCamera. The former one is
 * stopped only now that its successor is there.
 */
function takeTrack(stay: Stay, track: MediaStreamTrack): void {
  const { camera } = stay
  const previous = camera.track
  camera.track = track
  if (previous !== track) previous?.stop()
  // Fires when the device or the permission goes away, not on our own stop(). The comparison keeps
  // a replaced track from switching off its successor.
  track.addEventListener('ended', () => {
    if (stay.camera.track === track) void setCamera(false)
  })
  followPeerCount(stay, track)
  publishCameraSignals(stay)
}

const aimedSide = () => (aim && 'side' in aim ? aim.side : defaultCameraFacing())

/**
 * Resolves without a word when a later request overtook it; rejects with a text for the user when
 * the camera itself failed.
 */
async function openCabinCamera(stay: Stay, isCurrent: () => boolean, chosen?: string): Promise<void> {
  let track: MediaStreamTrack | undefined
  emitCameraEvent('CAMERA_REQUESTED')
  try {
    if (!(await primeCallPermissions(true)))
      throw new CabinCameraCaptureError(
        'CAMERA_PERMISSION_DENIED',
        'Нет доступа к камере. Разрешите камеру для Tremzor в настройках устройства.',
      )
    if (!isCurrent()) return
    // What he turned to goes before the settings. A side counts as an answer too, since ?? passes
    // over null and undefined alone: the device in the settings is then left aside and facing
    // decides.
    const turnedTo = aim && ('device' in aim ? aim.device : '')
    const device = chosen ?? turnedTo ?? useSettings.getState().videoInputId
    const stream = await openCameraStream(
      {
        facing: aimedSide(),
        quality: qualityFor(stay),
        selectedDevice: device,
        exactDevice: device !== '' && device !== 'default',
      },
      isCurrent,
    )
    track = videoTrackOf(stream)
  } catch (failure) {
    if (!isCurrent()) return
    const error = toCameraError(failure)
    emitCameraEvent(error.code)
    throw error
  }
  takeTrack(stay, track)
  const missed = await bindCameraTrack(stay, track, isCurrent)
  // Told even when this request was overtaken meanwhile, as it reads the present state.
  await syncNativeCamera()
  if (!isCurrent()) return
  emitCameraEvent('CAMERA_ON')
  await resendPresence().catch(() => {}) // the next presence tells it
  warnOldVersionPeers(missed)
}

/** Later requests for the camera, and the end of the stay, make this one stale. */
function beginRequest(stay: Stay): () => boolean {
  const request = ++stay.camera.request
  return () => isCurrentStay(stay) && stay.camera.request === request
}

function open(stay: Stay, isCurrent: () => boolean, device?: string): Promise<void> {
  const opening = openCabinCamera(stay, isCurrent, device).finally(() => {
    // A later opening may already stand here, and the end of this one must not wipe it out.
    if (stay.camera.opening === opening) stay.camera.opening = null
  })
  stay.camera.opening = opening
  return opening
}

/** Switches the camera; nothing is agreed on anew with anybody. Rejects with a text for the user. */
export async function setCamera(on: boolean): Promise<void> {
  const stay = enteredStay()
  if (!stay) {
    if (on) throw new Error('Сначала войдите в каюту')
    return
  }
  const { camera } = stay
  // Two calls share one opening. Without this the second would make the first stale and ask for
  // the device again.
  if (on && camera.opening) return camera.opening
  if (on && liveCamera(stay)) return
  // Switching off comes here even when nothing runs, since it has to make an opening in progress
  // stale.
  const isCurrent = beginRequest(stay)
  if (on) return open(stay, isCurrent)

  // Else the next switching on would be handed the stale opening, which ends without a camera.
  camera.opening = null
  const { track } = camera
  camera.track = null
  track?.stop()
  emitCameraEvent('CAMERA_OFF')
  publishCameraSignals(stay)
  // Started before the members are served, so that a slow one doesn't hold up the notice.
  const told = syncNativeCamera()
  const missed = await bindCameraTrack(stay, blackVideoTrack(), isCurrent)
  await told
  if (isCurrent()) await resendPresence().catch(() => {})
  if (isCurrent()) warnOldVersionPeers(missed)
}

const LONGEST_ID = 1024

export async function selectCabinCamera(device: string): Promise<void> {
  if (!device || device.length > LONGEST_ID) throw new Error('Камера не выбрана')
  const stay = enteredStay()
  const on = isCameraOn()
  if (on && (stay?.camera.opening || stay?.camera.flipping)) throw new Error('Дождитесь завершения смены камеры')
  // The choice is kept for the next time, also outside a cabin.
  useSettings.getState().patch({ videoInputId: device })
  if (!stay || !isCabinRoom(stay.room)) return
  // What he turned to would otherwise go before the setting just made.
  aim = null
  const isCurrent = beginRequest(stay)
  setFields(stay.camera, { opening: null, flipping: null })
  if (!on) return
  await open(stay, isCurrent, device)
  // An overtaken opening resolves as well; whoever chose the device must learn that his choice
  // wasn't carried through.
  if (!isCurrent()) throw new Error('Смена камеры отменена')
}

/** Some cameras turn while they run. */
async function turnInPlace(track: MediaStreamTrack, side: CameraSide): Promise<boolean> {
  try {
    // With exact, a camera that can't turn rejects; with ideal it could agree and stay as it is.
    await track.applyConstraints({ facingMode: { exact: side } })
    return track.getSettings().facingMode === side
  } catch {
    return false
  }
}

/** A phone has only one camera open at a time. Where the other one doesn't open, the former one comes back. */
async function turnAround(stay: Stay, track: MediaStreamTrack, side: CameraSide): Promise<void> {
  const { camera } = stay
  const { request } = camera
  // Counts our own requests from here: with request at 7, it is 8 after switching off and 9 after
  // switching on. Another number means that somebody else stepped in, and the turn is given up.
  const isAt = (steps: number) => isCurrentStay(stay) && camera.request === request + steps
  const turned = await turnInPlace(track, side)
  if (!isAt(0) || camera.track !== track) return
  const before = aim
  if (turned) {
    aim = { side }
    return
  }
  await setCamera(false)
  if (!isAt(1)) return
  aim = { side }
  try {
    await setCamera(true)
  } catch (error) {
    // Only our own failed opening is undone; a camera asked for meanwhile stays untouched.
    if (isAt(2)) {
      aim = before
      await setCamera(true).catch(() => {}) // the first failure says more
    }
    throw error
  }
}

/** The former one runs on until the next one is there. */
async function takeNext(stay: Stay, track: MediaStreamTrack): Promise<void> {
  const isCurrent = beginRequest(stay)
  const devices = await navigator.mediaDevices.enumerateDevices()
  const cameras = devices.flatMap(({ kind, deviceId }) => (kind === 'videoinput' ? [deviceId] : []))
  const now = track.getSettings().deviceId ?? ''
  // With 3 cameras the last one, index 2, leads to (2 + 1) % 3 = 0. An unknown id gives -1 and so
  // the first camera, an empty list gives NaN and so undefined, and a single camera leads to
  // itself.
  const device = cameras[(cameras.indexOf(now) + 1) % cameras.length]
  if (!isCurrent()) return
  if (!device || device === now) throw new Error('Другой камеры нет')
  await openCabinCamera(stay, isCurrent, device)
  // Noted only once it runs, so that a camera that failed isn't aimed at the next time.
  if (isCurrent()) aim = { device }
}

/** To another camera; while it is off, a phone turns around for the next time. */
export async function flipCamera(): Promise<void> {
  const stay = enteredStay()
  // A second press joins the change in progress instead of turning back.
  const running = stay?.camera.flipping ?? stay?.camera.opening
  if (running) return running
  const side = aimedSide() === 'user' ? 'environment' : 'user'
  const hasSides = isAndroidPage() || isPhoneLikePage()
  const track = stay && liveCamera(stay)
  if (!track) {
    if (hasSides) aim = { side }
    return
  }
  const flipping = (hasSides ? turnAround(stay, track, side) : takeNext(stay, track)).finally(() => {
    if (stay.camera.flipping === flipping) stay.camera.flipping = null
  })
  stay.camera.flipping = flipping
  return flipping
}

/** With the stay. */
export function endCamera({ camera }: Stay): void {
  // Makes openings still under way stale, so that a camera that arrives later isn't taken.
  camera.request++
  const { track } = camera
  setFields(camera, { track: null, opening: null, flipping: null })
  track?.stop()
  stopBlackVideoTrack()
  if (track) void syncNativeCamera()
}
