import { wait } from '@/core/wait'
import { log } from '@/core/log/logger'
import { observableStore } from '@/core/observableStore'
import { areOthersHeard } from '@/core/recordings'
import { keepStreamIfCurrent, requestGeneration } from '@/core/requestGeneration'
import { ensureAndroidCamPermission, keepMusicPlaying } from '@/media/ports'
import { cameraErrorText } from '@/media/recorder/cameraErrorText'
import { type CameraFeatures, cameraFeatures, type Facing, zoomApplier } from '@/media/recorder/cameraFeatures'

interface NoteCameraState extends CameraFeatures {
  /** "lost": the old camera is closed and the other one did not open. */
  phase: 'opening' | 'ready' | 'switching' | 'lost' | 'failed'
  /** The picture without sound; another object for another camera. */
  picture?: MediaStream
  facing: Facing
  mirrored: boolean
  micOn: boolean
  micOpening: boolean
  /** The zoom changed a moment ago. */
  zooming: boolean
  error?: string
}

const SIZE = { width: { ideal: 1280 }, height: { ideal: 720 } }
const RATE = { frameRate: { ideal: 30 } }
/** As the room sounds: music and voices from afar belong into a note, but not those of a talk from the loudspeaker. */
const roomSound = () => ({ echoCancellation: areOthersHeard(), noiseSuppression: false, autoGainControl: false })
/** Phones refuse a camera that follows too closely on another one. */
const BETWEEN_CAMERAS_MS = 350
const ZOOM_SHOWN_MS = 900
const FLIP_REFUSED = 'Во время записи камеру поменять нельзя. Остановите запись, потом поменяйте.'
/** It lies over the picture that is being recorded. */
const REFUSAL_SHOWN_MS = 6000

const stopAll = (tracks: readonly MediaStreamTrack[]) => tracks.forEach((track) => track.stop())
/** Without a microphone, or while another program has it, there is still a picture. */
async function openCamera(video: MediaTrackConstraints, withSound: boolean): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ video, audio: withSound && roomSound() })
  } catch (error) {
    if (!withSound || (error as DOMException).name === 'NotAllowedError') throw error
    return navigator.mediaDevices.getUserMedia({ video })
  }
}

async function openOtherCamera(facing: Facing): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ video: { ...SIZE, ...RATE, facingMode: { exact: facing } } })
  } catch {
    return navigator.mediaDevices.getUserMedia({ video: { ...SIZE, facingMode: { ideal: facing } } })
  }
}

/** Some devices turn a running picture over to another camera. */
async function retarget(track: MediaStreamTrack | undefined, facing: Facing): Promise<boolean> {
  try {
    await track?.applyConstraints({ facingMode: { exact: facing } })
    return track !== undefined
  } catch {
    return false
  }
}

/** The camera and the microphone of one recorder. */
export function createNoteCamera() {
  const store = observableStore<NoteCameraState>(() => ({
    phase: 'opening',
    facing: 'environment',
    mirrored: false,
    torchSupported: false,
    torchOn: false,
    micOn: true,
    micOpening: false,
    zooming: false,
  }))
  const { getState: now, setState: set } = store
  const requests = requestGeneration()
  let isCurrent = () => false
  let sound: MediaStreamTrack[] = []
  let zoomTimer: ReturnType<typeof setTimeout> | undefined

  const pictureTrack = () => now().picture?.getVideoTracks()[0]

  const applyZoom = zoomApplier((track, error) => {
    log.warn('media', 'poop zoom failed', error)
    if (track === pictureTrack()) set({ zoom: undefined })
  })

  function keepMusic(...moments: number[]): void {
    const current = isCurrent
    for (const moment of moments) setTimeout(() => current() && void keepMusicPlaying().catch(() => {}), moment)
  }

  /** The user may have switched the microphone off, or off and on, while it was being opened. */
  function takeSound(tracks: MediaStreamTrack[]): void {
    if (now().micOn && sound.length === 0) sound = tracks
    else stopAll(tracks)
  }

  function show(picture: MediaStream, facing: Facing): void {
    const features = cameraFeatures(picture.getVideoTracks()[0], facing)
    set({ phase: 'ready', picture, facing, mirrored: facing === 'user', ...features })
  }

  async function openVideoNoteCamera(): Promise<void> {
    const current = (isCurrent = requests.begin())
    try {
      await ensureAndroidCamPermission() // a refusal shows up as the camera's
      if (!current()) return
      const video = { ...SIZE, ...RATE, facingMode: { ideal: now().facing } }
      const stream = await openCamera(video, now().micOn)
      if (!keepStreamIfCurrent(stream, current)) return
      takeSound(stream.getAudioTracks())
      show(new MediaStream(stream.getVideoTracks()), now().facing)
      keepMusic(0, 200, 800)
      if (now().micOn && sound.length === 0) void openMicrophone() // switched on again meanwhile
    } catch (error) {
      if (!current()) return
      log.warn('media', 'poop note camera failed', error)
      set({ phase: 'failed', error: cameraErrorText(error, false) })
    }
  }

  function close(): void {
    requests.retire()
    clearTimeout(zoomTimer)
    stopAll([...(now().picture?.getTracks() ?? []), ...sound])
    sound = []
    set({ picture: undefined })
  }

  /** A recording holds on to its picture: then only a camera that takes over the running one will do. */
  async function flipNoteCamera(recording: boolean): Promise<void> {
    const { phase, picture, facing } = now()
    if (phase !== 'ready' && phase !== 'lost') return
    const current = isCurrent
    const target = facing === 'environment' ? 'user' : 'environment'
    set({ phase: 'switching', error: undefined })
    const retargeted = await retarget(pictureTrack(), target)
    if (!current()) return
    if (picture && retargeted) return show(picture, target)
    if (recording) {
      set({ phase: 'ready', error: FLIP_REFUSED })
      setTimeout(() => now().error === FLIP_REFUSED && set({ error: undefined }), REFUSAL_SHOWN_MS)
      return
    }
    stopAll(picture?.getTracks() ?? [])
    set({ picture: undefined })
    try {
      await wait(BETWEEN_CAMERAS_MS)
      if (!current()) return
      const other = await openOtherCamera(target)
      if (keepStreamIfCurrent(other, current)) show(other, target)
    } catch (error) {
      if (!current()) return
      log.warn('media', 'poop flip camera failed', error)
      set({ phase: 'lost', error: cameraErrorText(error, true) })
    }
  }

  async function toggleTorch(): Promise<void> {
    const track = pictureTrack()
    const torch = !now().torchOn
    try {
      await track?.applyConstraints({ advanced: [{ torch }] })
      if (track === pictureTrack()) set({ torchOn: torch })
    } catch (error) {
      log.warn('media', 'poop torch failed', error)
      if (track === pictureTrack()) set({ torchSupported: false, torchOn: false })
    }
  }

  async function openMicrophone(): Promise<void> {
    const current = isCurrent
    set({ micOpening: true })
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: roomSound() })
      if (!keepStreamIfCurrent(stream, current)) return
      takeSound(stream.getAudioTracks())
      keepMusic(0, 200)
    } catch (error) {
      if (!current()) return
      log.warn('media', 'poop mic failed', error)
      set({ micOn: false })
    }
    set({ micOpening: false })
  }

  /** A recording breaks off when a sound track leaves it: it is muted instead. */
  function toggleNoteMicrophone(recording: boolean): void {
    const micOn = !now().micOn
    set({ micOn })
    if (recording) {
      for (const track of sound) track.enabled = micOn
      return
    }
    stopAll(sound)
    sound = []
    if (micOn && now().phase !== 'opening') void openMicrophone()
  }

  function setCameraZoom(wanted: number): void {
    const { zoom } = now()
    const track = pictureTrack()
    if (!track || !zoom) return
    const value = Math.min(zoom.max, Math.max(zoom.min, wanted))
    if (Math.abs(value - zoom.value) < zoom.step / 2) return
    set({ zoom: { ...zoom, value }, zooming: true })
    clearTimeout(zoomTimer)
    zoomTimer = setTimeout(() => set({ zooming: false }), ZOOM_SHOWN_MS)
    void applyZoom(track, value)
  }

  return {
    store,
    openVideoNoteCamera,
    close,
    flipNoteCamera,
    toggleTorch,
    toggleNoteMicrophone,
    toggleMirror: () => set({ mirrored: !now().mirrored }),
    setCameraZoom,
    /** Picture and sound as they are now, for a recording. */
    stream: () => new MediaStream([...(now().picture?.getTracks() ?? []), ...sound]),
    hasSound: () => sound.length > 0,
  }
}

export type NoteCamera = ReturnType<typeof createNoteCamera>
