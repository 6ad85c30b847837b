import { hasDisplayMediaApi } from '@/calls/capture/captureSupport'
import { detectPlatform } from '@/core/platform/detect'
import { captureErrorFor } from '@/music/capture/captureErrors'
import { TRESIC_CAPTURE_HANDLE } from '@/music/capture/captureHandle'
import type { CaptureStream } from '@/music/capture/pcmStream'

/** Newer than the types of the page's own interfaces. */
type CapturedTrack = MediaStreamTrack & { getCaptureHandle?: () => { handle?: string } | null }

const ONLY_A_TAB = {
  video: { displaySurface: 'browser', frameRate: { ideal: 1, max: 5 } },
  audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false, restrictOwnAudio: true },
  selfBrowserSurface: 'exclude',
  surfaceSwitching: 'exclude',
  monitorTypeSurfaces: 'exclude',
  systemAudio: 'exclude',
  windowAudio: 'exclude',
}

/** A browser that can't say what it captures offers no tabs, or none with sound. */
export const canCaptureTabSound = (): boolean =>
  detectPlatform() === 'web' &&
  hasDisplayMediaApi() &&
  'displaySurface' in navigator.mediaDevices.getSupportedConstraints()

async function askForTab(): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getDisplayMedia(ONLY_A_TAB as DisplayMediaStreamOptions)
  } catch (cause) {
    const isRefused = cause instanceof DOMException && ['NotAllowedError', 'AbortError'].includes(cause.name)
    const failed = 'Не удалось получить звук вкладки. Выберите вкладку с музыкой и разрешите её звук'
    throw new Error(isRefused ? 'Выбор вкладки отменён' : failed, { cause })
  }
}

/** The sound of a tab that the user chooses. Rejects with what he should read. */
export async function captureTabAudio(signal: AbortSignal, onEnded: () => void): Promise<CaptureStream> {
  if (!canCaptureTabSound()) throw new Error('Этот браузер не поддерживает передачу звука вкладки')
  const captured = await askForTab()
  const [picture] = captured.getVideoTracks() as CapturedTrack[]
  const sound = captured.getAudioTracks().find(({ readyState }) => readyState === 'live')
  const isOwnTab = () => picture?.getCaptureHandle?.()?.handle === TRESIC_CAPTURE_HANDLE

  const watches = new AbortController()
  const stop = () => {
    watches.abort()
    for (const track of captured.getTracks()) track.stop()
  }
  const end = () => {
    stop()
    onEnded()
  }
  try {
    if (signal.aborted) throw captureErrorFor('cancelled')
    if (picture?.readyState !== 'live' || picture.getSettings().displaySurface !== 'browser' || !sound)
      throw new Error('Выберите вкладку с музыкой и включите передачу звука вкладки')
    if (isOwnTab()) throw new Error('Выберите вкладку с музыкой. Вкладка Tremzor может вернуть голоса каюты')
    picture.enabled = false
    const on = { signal: watches.signal }
    signal.addEventListener('abort', stop, on)
    picture.addEventListener('ended', end, on)
    sound.addEventListener('ended', end, on)
    picture.addEventListener('capturehandlechange', () => isOwnTab() && end(), on)
    return { stream: new MediaStream([sound]), stop }
  } catch (error) {
    stop()
    throw error
  }
}
