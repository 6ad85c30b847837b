import { detectPlatform } from '@/core/platform/detect'

/** By this a capture knows a tab of this program: its sound would bring the voices of the cabin back into it. */
export const TRESIC_CAPTURE_HANDLE = 'tremzor-tresic'

type MarkedDevices = MediaDevices & {
  setCaptureHandleConfig?: (config: { handle: string; exposeOrigin: boolean; permittedOrigins: string[] }) => void
}

export function setTresicCaptureHandle(): void {
  if (detectPlatform() !== 'web' || location.origin === 'null') return
  const devices = navigator.mediaDevices as MarkedDevices | undefined
  devices?.setCaptureHandleConfig?.({
    handle: TRESIC_CAPTURE_HANDLE,
    exposeOrigin: false,
    permittedOrigins: [location.origin],
  })
}
