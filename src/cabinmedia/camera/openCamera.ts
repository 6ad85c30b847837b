/*
 * Turns a wish for a camera into a running capture and hands over its single picture track. The
 * size comes from the number of members and the kind of device, the camera from a device id or,
 * without one, from a facing side. Opening tries the full wish once and, where a constraint is
 * refused, once more with the camera alone; a request that went stale in between is not tried
 * again.
 */
import { CabinCameraCaptureError, toCameraError } from '@/cabinmedia/camera/cameraErrors'
import type { CameraSide } from '@/calls/peer/camera'
import { keepStreamIfCurrent } from '@/core/requestGeneration'

interface CameraQuality {
  width: number
  height: number
  frameRate: number
}

/** Each member gets a picture that is encoded for him alone. */
export const cameraQuality = (peers: number, android: boolean): CameraQuality =>
  !android && Math.round(peers) <= 3
    ? { width: 1280, height: 720, frameRate: 24 }
    : { width: 640, height: 360, frameRate: 15 }

export interface CameraOptions {
  facing: CameraSide
  quality: CameraQuality
  selectedDevice?: string | undefined
  /** No other camera will do. */
  exactDevice?: boolean
}

export const qualityConstraints = ({ width, height, frameRate }: CameraQuality): MediaTrackConstraints => ({
  width: { ideal: width },
  height: { ideal: height },
  frameRate: { ideal: frameRate, max: frameRate },
})

function deviceConstraint({ selectedDevice, exactDevice }: CameraOptions): MediaTrackConstraints | null {
  // Null leaves the choice to facingMode in the first try and to the browser in the second.
  if (!selectedDevice || selectedDevice === 'default') return null
  return { deviceId: exactDevice ? { exact: selectedDevice } : { ideal: selectedDevice } }
}

const cameraConstraints = (options: CameraOptions): MediaStreamConstraints => ({
  audio: false,
  video: {
    ...(deviceConstraint(options) ?? { facingMode: { ideal: options.facing } }),
    ...qualityConstraints(options.quality),
  },
})

const FITTING = ['width', 'height', 'frameRate', 'facingMode', 'deviceId']

/** Opens a camera, with lower demands where it can't meet the first. */
export async function openCameraStream(options: CameraOptions, isCurrent = () => true): Promise<MediaStream> {
  const open = async (constraints: MediaStreamConstraints) => {
    const stream = await navigator.mediaDevices.getUserMedia(constraints)
    // A permission prompt can stay open for long, so the request is checked again once the stream
    // is there.
    if (!keepStreamIfCurrent(stream, isCurrent)) throw new Error('Camera request retired')
    return stream
  }
  if (!isCurrent()) throw new Error('Camera request retired')
  try {
    return await open(cameraConstraints(options))
  } catch (failure) {
    if (!isCurrent()) throw failure
    const unmet = (failure as { constraint?: string }).constraint ?? ''
    // An exactly chosen camera that is gone is an error. A denied permission names none of these
    // constraints and isn't tried again either.
    if (!FITTING.includes(unmet) || (options.exactDevice && unmet === 'deviceId')) throw toCameraError(failure)
    // If frameRate is unmet, the second try keeps the device and drops size, rate and side; if
    // deviceId is unmet, any camera will do.
    const device = unmet === 'deviceId' ? null : deviceConstraint(options)
    try {
      return await open({ audio: false, video: device ?? true })
    } catch (second) {
      throw isCurrent() ? toCameraError(second) : second
    }
  }
}

/** The picture of a capture; whatever else came with it ends. */
export function videoTrackOf(stream: MediaStream): MediaStreamTrack {
  const [track] = stream.getVideoTracks()
  for (const other of stream.getTracks()) if (other !== track) other.stop()
  if (track) return track
  throw new CabinCameraCaptureError(
    'CAMERA_NOT_FOUND',
    'Камера не передала видеодорожку. Проверьте её подключение и доступ к камере.',
  )
}
