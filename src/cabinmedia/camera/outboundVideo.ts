import { blackVideoTrack } from '@/cabinmedia/camera/blackTrack'
import { hasCabinPerson } from '@/cabinmedia/state/cabinMediaState'
import type { Stay } from '@/cabinmedia/voice/stay'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { useSettings } from '@/core/settings/settingsStore'

export const liveCamera = ({ camera }: Stay): MediaStreamTrack | null =>
  camera.track?.readyState === 'live' ? camera.track : null

/** None for a member whose program knows nothing of cameras. */
const cabinVideoFor = (stay: Stay, nick: string): MediaStreamTrack | null =>
  hasCabinPerson(stay.room, nick) ? (liveCamera(stay) ?? blackVideoTrack()) : null

const hidesVideo = () => useSettings.getState().cabinHideVideo

/** Gives an offer of ours its place for pictures. */
export function offerVideo(stay: Stay, nick: string, webrtc: PeerMediaSession): void {
  const track = cabinVideoFor(stay, nick)
  if (track) webrtc.addCabinVideo(track, !hidesVideo())
}

/** Answers the place for pictures in a member's offer. */
export async function bindOfferedVideo(stay: Stay, nick: string, webrtc: PeerMediaSession): Promise<void> {
  const track = cabinVideoFor(stay, nick)
  if (track) await webrtc.bindOfferedVideo(track, hidesVideo() ? 'sendonly' : 'sendrecv')
}
