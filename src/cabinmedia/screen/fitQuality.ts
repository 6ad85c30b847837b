import { linksOf } from '@/cabinmedia/screen/screenPeer'
import { normalizeScreenShareOptions, screenShareQuality, type ScreenWish } from '@/cabinmedia/screen/screenQuality'
import { log } from '@/core/log/logger'

/** What the user shows to whoever asks; null while he shows nothing. */
export const shared: { stream: MediaStream | null; wish: ScreenWish } = {
  stream: null,
  wish: normalizeScreenShareOptions({}),
}

async function limit(
  sender: RTCRtpSender,
  encoding: RTCRtpEncodingParameters,
  degradationPreference?: RTCDegradationPreference,
): Promise<void> {
  const parameters = sender.getParameters()
  const [first] = parameters.encodings
  if (!first) return
  Object.assign(first, encoding)
  if (degradationPreference) Object.assign(parameters, { degradationPreference })
  await sender.setParameters(parameters)
}

/** Size and rate follow the number of viewers: all their pictures share one upload. Never rejects. */
export async function fitQuality(): Promise<void> {
  const track = shared.stream?.getVideoTracks()[0]
  if (!track) return
  const { resolution, frameRate: wished, hint } = shared.wish
  const viewers = linksOf('send')
  const quality = screenShareQuality(viewers.length, resolution, wished)
  const { width, height, frameRate, maxBitrate, audioBitrate } = quality
  await track
    .applyConstraints({
      width: { ideal: width },
      height: { ideal: height },
      frameRate: { ideal: frameRate, max: frameRate },
    })
    .catch((error: unknown) => log.warn('call', '[screen] constraints', error))
  const preference = hint === 'motion' ? 'balanced' : 'maintain-resolution'
  const picture = { maxBitrate, maxFramerate: frameRate, priority: 'low', networkPriority: 'low' } as const
  const warn = (error: unknown) => log.warn('call', '[screen] bitrate', error)
  const senders = viewers.flatMap(({ webrtc }) => webrtc.pc.getSenders())
  await Promise.all(
    senders.map(async (sender) => {
      if (sender.track?.kind === 'video') await limit(sender, picture, preference).catch(warn)
      else if (sender.track) await limit(sender, { maxBitrate: audioBitrate }).catch(warn)
    }),
  )
}
