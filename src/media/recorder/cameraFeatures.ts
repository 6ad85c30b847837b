import { wait } from '@/core/wait'

/* What some cameras can do and the page's type library doesn't know. */
declare global {
  interface MediaTrackConstraintSet {
    zoom?: number
    torch?: boolean
  }
  interface MediaTrackCapabilities {
    zoom?: { min: number; max: number; step?: number }
    torch?: boolean
  }
}

export type Facing = 'environment' | 'user'

export interface ZoomRange {
  min: number
  max: number
  step: number
  value: number
}

export interface CameraFeatures {
  torchSupported: boolean
  torchOn: boolean
  /** None when this camera can't zoom. */
  zoom?: ZoomRange
}

/** What a camera that was just opened can do. */
export function cameraFeatures(track: MediaStreamTrack | undefined, facing: Facing): CameraFeatures {
  const { torch, zoom } = track?.getCapabilities() ?? {}
  return {
    torchSupported: Boolean(torch) && facing === 'environment',
    torchOn: false,
    zoom: zoom && zoom.max > zoom.min ? { ...zoom, step: zoom.step || 0.1, value: zoom.min } : undefined,
  }
}

const BETWEEN_ZOOMS_MS = 60

/** Cameras zoom slower than fingers move: one zoom at a time, and of those asked for meanwhile only the newest. */
export function zoomApplier(onFailure: (track: MediaStreamTrack, error: unknown) => void) {
  let wanted: { track: MediaStreamTrack; zoom: number } | undefined
  let running = false
  return async (track: MediaStreamTrack, zoom: number): Promise<void> => {
    wanted = { track, zoom }
    if (running) return
    running = true
    while (wanted) {
      const next: { track: MediaStreamTrack; zoom: number } = wanted
      wanted = undefined
      try {
        await next.track.applyConstraints({ advanced: [{ zoom: next.zoom }] })
        await wait(BETWEEN_ZOOMS_MS)
      } catch (error) {
        wanted = undefined
        onFailure(next.track, error)
      }
    }
    running = false
  }
}
