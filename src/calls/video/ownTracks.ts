import { log } from '@/core/log/logger'
import type { Call } from '@/calls/lifecycle/call'
import { emit, tellState } from '@/calls/lifecycle/currentCall'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'

/** What the peer sees of us: the screen while it is shown, else the camera. */
export const ownVideoTrack = ({ media }: Call): MediaStreamTrack | null => media?.outgoingVideoTrack() ?? null

async function quietly(work: Promise<unknown>): Promise<void> {
  try {
    await work
  } catch (error) {
    log.warn('call', 'own video was not stopped', error)
  }
}

export async function dropScreen(call: Call, media: PeerMediaSession): Promise<void> {
  if (!call.video.screenShared) return
  call.video.screenShared = false
  if (media.isScreenSharing()) await quietly(media.stopScreenShare())
}

export async function dropOwnVideo(call: Call, media: PeerMediaSession): Promise<void> {
  await dropScreen(call, media)
  await quietly(media.dropCamera())
}

/** For a track that nobody will see any more. One that came after it stays. */
export async function stopVideoTrack(call: Call, media: PeerMediaSession, track: MediaStreamTrack): Promise<void> {
  if (media.isScreenTrack(track)) await dropScreen(call, media)
  else if (media.cameraTrack() === track) await quietly(media.dropCamera())
  track.stop()
}

/** After the own camera or screen changed. */
export function tellOwnVideo(call: Call): void {
  const stream = call.media?.localStream
  if (stream) emit({ type: 'local-stream', stream })
  tellState(call)
}
