import { log } from '@/core/log/logger'
import { useSettings } from '@/core/settings/settingsStore'

type ChosenDevices = Record<'audioInputId' | 'audioOutputId' | 'videoInputId', string>

const pageMark = (name: 'platform' | 'mobile') =>
  typeof document === 'undefined' ? undefined : document.documentElement.dataset[name]

export const isAndroidPage = (): boolean => pageMark('platform') === 'android'

export const isPhoneLikePage = (): boolean =>
  pageMark('mobile') === '1' && pageMark('platform') !== 'desktop' && matchMedia('(pointer: coarse)').matches

/** Phones show what is before them. */
export const defaultCameraFacing = (): 'environment' | 'user' =>
  isAndroidPage() || isPhoneLikePage() ? 'environment' : 'user'

const isInput = ({ kind }: MediaDeviceInfo) => kind === 'audioinput' || kind === 'videoinput'

/** Browsers hide the names of devices, and the ids with them, until one was opened. */
async function unlockDeviceNames(): Promise<boolean> {
  for (const constraints of [{ audio: true, video: true }, { audio: true }]) {
    try {
      const stream = await navigator.mediaDevices.getUserMedia(constraints)
      for (const track of stream.getTracks()) track.stop()
      return true
    } catch {
      // Without a camera the microphone alone will do.
    }
  }
  return false
}

export async function enumerateMediaDevices(): Promise<MediaDeviceInfo[]> {
  const devices = await navigator.mediaDevices.enumerateDevices()
  const named = devices.some((device) => isInput(device) && device.label)
  if (isAndroidPage() || named || !(await unlockDeviceNames())) return devices
  return navigator.mediaDevices.enumerateDevices()
}

/** A chosen device that is unplugged isn't forgotten: it wins again as soon as it is back. */
export function pickDevice(
  kind: MediaDeviceKind,
  chosen: string,
  devices: readonly Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>[],
): string {
  const present = devices.filter((device) => device.kind === kind)
  const [first] = present
  if (!first) return chosen || 'default'
  const wanted = [chosen, 'default', ...(kind === 'audioinput' ? ['communications'] : [])]
  const found = wanted.find((id) => id && present.some(({ deviceId }) => deviceId === id))
  if (found) return found
  return (present.find(({ label }) => /default|по умолчанию/i.test(label)) ?? first).deviceId || 'default'
}

export async function resolveMediaDevices(): Promise<ChosenDevices> {
  const devices = await enumerateMediaDevices()
  const { audioInputId, audioOutputId, videoInputId } = useSettings.getState()
  return {
    audioInputId: pickDevice('audioinput', audioInputId, devices),
    audioOutputId: pickDevice('audiooutput', audioOutputId, devices),
    videoInputId: pickDevice('videoinput', videoInputId, devices),
  }
}

/** In every browser; not all know one that is called "default". */
const USUAL_OUTPUT = ''

/** Leads an element's sound to the chosen output. Never fails: what can't go there goes to the usual one. */
export async function applyAudioOutput(element: HTMLMediaElement | null | undefined): Promise<void> {
  if (!element || typeof element.setSinkId !== 'function') return
  try {
    const chosen = useSettings.getState().audioOutputId || 'default'
    // The list may open the camera to read the names: nothing that the playing of a voice message should do.
    const id = chosen === 'default' ? chosen : (await resolveMediaDevices()).audioOutputId
    await element.setSinkId(id === 'default' ? USUAL_OUTPUT : id)
    log.info('media', '[media] audio output sink →', id)
  } catch {
    await element
      .setSinkId(USUAL_OUTPUT)
      .catch((error: unknown) => log.warn('media', '[media] audio output sink failed', error))
  }
}
