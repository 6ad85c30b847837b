/*
 * Asks the browser for its microphones, outputs and cameras and puts them into the media record,
 * replacing the former list as a whole.
 */
import { type MediaDevice, setShuttleMediaState, type ShuttleMediaState } from '@/domvara/state/mediaState'

const NAMES: Record<MediaDeviceKind, string> = { audioinput: 'Микрофон', audiooutput: 'Выход', videoinput: 'Камера' }

async function listMediaDevices(): Promise<ShuttleMediaState['devices']> {
  const devices = navigator.mediaDevices as MediaDevices | undefined
  // A browser without this interface and a listing that fails both end as an empty list, so
  // refreshing doesn't fail for either.
  const found = (await devices?.enumerateDevices().catch(() => [])) ?? []
  // Entries without an id can't be chosen and are left out before counting. The second microphone
  // left, if it has no label, becomes "Микрофон 2".
  const ofKind = (kind: MediaDeviceKind): MediaDevice[] =>
    found
      .filter((device) => device.kind === kind && device.deviceId !== '')
      .map(({ deviceId, label }, place) => ({ id: deviceId, label: label || `${NAMES[kind]} ${place + 1}` }))
  return {
    audioinput: ofKind('audioinput'),
    audiooutput: ofKind('audiooutput'),
    videoinput: ofKind('videoinput'),
  }
}

export const refreshMediaDevices = async (): Promise<void> =>
  setShuttleMediaState({ devices: await listMediaDevices() })
