import type { Stay } from '@/cabinmedia/voice/stay'

/** The track that every member gets. */
export function outboundMicrophone({ localStream, microphone }: Stay): MediaStreamTrack | null {
  const track = localStream?.getAudioTracks()[0] ?? null
  return microphone.cabin?.input === track ? microphone.cabin.output : track
}

/** What a new connection sends. */
export function outboundStream(stay: Stay): MediaStream {
  const track = outboundMicrophone(stay)
  return new MediaStream(track ? [track] : [])
}

/** Whether the user could be heard: the silent track of a listener doesn't count. */
export const hasLiveMicrophone = ({ localStream, listenerTrack }: Stay): boolean =>
  localStream?.getAudioTracks().some((track) => track !== listenerTrack && track.readyState === 'live') ?? false

export function setMicrophoneTracksEnabled({ localStream, microphone }: Stay, on: boolean): void {
  for (const track of localStream?.getAudioTracks() ?? []) if (track !== microphone.cabin?.input) track.enabled = on
  microphone.cabin?.setEnabled(on)
}
