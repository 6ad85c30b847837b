import type { Stay } from '@/cabinmedia/voice/stay'

/** The track that every member gets. */
export const outboundMicrophone = ({ localStream }: Stay): MediaStreamTrack | null =>
  localStream?.getAudioTracks()[0] ?? null

/** What a new connection sends. */
export function outboundStream(stay: Stay): MediaStream {
  const track = outboundMicrophone(stay)
  return new MediaStream(track ? [track] : [])
}

/** Whether the user could be heard: the silent track of a listener doesn't count. */
export const hasLiveMicrophone = ({ localStream, listenerTrack }: Stay): boolean =>
  localStream?.getAudioTracks().some((track) => track !== listenerTrack && track.readyState === 'live') ?? false

export function setMicrophoneTracksEnabled({ localStream }: Stay, on: boolean): void {
  for (const track of localStream?.getAudioTracks() ?? []) track.enabled = on
}
