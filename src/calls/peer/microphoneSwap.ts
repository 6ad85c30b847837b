import { microphoneConstraints } from '@/calls/devices/captureConstraints'
import { microphoneErrorText } from '@/media/recorder/microphoneErrorText'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { replaceInMix } from '@/calls/peer/screenShare'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'

/** One after the other: two devices that come at once must not open two microphones. */
export function replaceMicrophone(session: PeerMediaSession): Promise<boolean> {
  const before = session.micSwap ?? Promise.resolve(false)
  const swap = before
    .catch(() => false)
    .then(() => replaceMicrophoneNow(session))
    .finally(() => {
      if (session.micSwap === swap) session.micSwap = null
      if (!session.isClosed) session.hooks.onMicrophoneChange?.()
    })
  session.micSwap = swap
  return swap
}

async function openMicrophone(): Promise<MediaStreamTrack | undefined> {
  const stream = await navigator.mediaDevices.getUserMedia(await microphoneConstraints())
  const [track] = stream.getAudioTracks()
  for (const other of stream.getTracks()) if (other !== track) other.stop()
  return track
}

/** Some devices open only once: then the old microphone makes way first. */
async function reopen(old: MediaStreamTrack): Promise<MediaStreamTrack | undefined> {
  try {
    return await openMicrophone()
  } catch (error) {
    if (old.readyState !== 'live') {
      log.warn('webrtc', 'mic reopen failed', error)
      throw error
    }
  }
  old.stop()
  try {
    return await openMicrophone()
  } catch (error) {
    log.error('webrtc', 'mic reopen failed, mic lost', error)
    throw error
  }
}

async function replaceMicrophoneNow(session: PeerMediaSession): Promise<boolean> {
  if (session.isClosed || !session.ownsLocalStream) return false
  const old = session.localStream?.getAudioTracks()[0]
  const sender = session.audioSender(old)
  if (!old || !sender) {
    log.warn('webrtc', 'mic replace skipped', { mic: Boolean(old), sender: Boolean(sender) })
    return false
  }
  let track: MediaStreamTrack | undefined
  try {
    track = await reopen(old)
  } catch (error) {
    if (!session.isClosed) showToast(microphoneErrorText(error))
    return false
  }
  const giveUp = () => {
    track?.stop()
    return false
  }
  if (!track || session.isClosed) return giveUp()

  try {
    // Opening takes up to seconds, and whoever muted himself meanwhile must not be heard.
    track.enabled = old.enabled
    // A screen's sound may join or leave meanwhile.
    const isSent = () => (session.screenAudio ? session.screenAudio.mic : sender.track) === track
    while (!session.isClosed && !isSent()) {
      if (session.screenAudio) await replaceInMix(session, session.screenAudio, track, old)
      else await sender.replaceTrack(track)
    }
  } catch (error) {
    log.warn('webrtc', 'mic replace failed', error)
    return giveUp()
  }
  if (session.isClosed) return giveUp()

  track.enabled = old.enabled
  const stream = (session.localStream ??= new MediaStream())
  stream.removeTrack(old)
  old.stop()
  stream.addTrack(track)
  const { label, enabled } = track
  const { deviceId } = track.getSettings()
  log.info('webrtc', 'mic replaced', { label, deviceId, enabled, mixed: Boolean(session.screenAudio) })
  return true
}
