import { robotStream } from '@/cabinmedia/ports'
import { musicPlayer } from '@/music/player/musicPlayer'

/** What the analyser can listen to. */
export interface DanceSound {
  source: MediaStream | AudioNode
  /** Of a stream, while it has a live one. */
  track?: MediaStreamTrack
}

/**
 * The sound that the open cabin hears: somebody's computer comes before the queue.
 * @param queue whether the cabin's own queue plays here
 */
export function cabinDanceSound(queue: boolean): DanceSound | null {
  const stream = robotStream.danceStream()
  if (stream) return { source: stream, track: stream.getAudioTracks().find(({ readyState }) => readyState === 'live') }
  const node = queue ? musicPlayer.danceAudioSource : null
  return node && { source: node }
}

export const receiverOf = ({ source, track }: DanceSound): RTCRtpReceiver | undefined =>
  'getTracks' in source && track ? robotStream.danceReceiver(source, track) : undefined
