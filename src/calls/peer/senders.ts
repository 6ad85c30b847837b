/** Bits per second. */
const CAMERA_MAX_BITRATE = 1_000_000
const SCREEN_MAX_BITRATE = 2_500_000

/** What a transceiver carries, in one direction or the other. */
const kindOf = ({ sender, receiver }: RTCRtpTransceiver) => (sender.track ?? receiver.track).kind

export const pickAudioTransceiver = (transceivers: readonly RTCRtpTransceiver[]): RTCRtpTransceiver | null =>
  transceivers.find((transceiver) => kindOf(transceiver) === 'audio') ?? null

/** One that is agreed upon comes first. */
export function pickVideoTransceiver(transceivers: readonly RTCRtpTransceiver[]): RTCRtpTransceiver | null {
  const video = transceivers.filter((transceiver) => kindOf(transceiver) === 'video')
  return video.find(({ mid }) => mid) ?? video[0] ?? null
}

/** For the call report, in Russian. */
export function describeTrack(track: MediaStreamTrack | null): string {
  if (!track) return 'без дорожки'
  return `${track.kind} ${track.readyState}${track.enabled ? '' : ' выкл'}${track.muted ? ' muted' : ''}`
}

const isRunning = ({ direction }: RTCRtpTransceiver) => direction !== 'stopped'

/** The sender of the given microphone, or else the one that may carry it. */
export function findAudioSender(connection: RTCPeerConnection, track?: MediaStreamTrack | null): RTCRtpSender | null {
  const carrying = track && connection.getSenders().find((sender) => sender.track === track)
  if (carrying) return carrying
  const free = connection
    .getTransceivers()
    .find(
      (transceiver) =>
        isRunning(transceiver) && transceiver.receiver.track.kind === 'audio' && kindOf(transceiver) === 'audio',
    )
  return free?.sender ?? null
}

export function findVideoSender(connection: RTCPeerConnection, mid?: string): RTCRtpSender | null {
  const running = connection.getTransceivers().filter(isRunning)
  const named = mid ? running.find((transceiver) => transceiver.mid === mid) : undefined
  const sending = connection.getSenders().find(({ track }) => track?.kind === 'video')
  const free = running.find(
    ({ mid: agreed, receiver, sender }) => agreed && receiver.track.kind === 'video' && !sender.track,
  )
  return named?.sender ?? sending ?? free?.sender ?? null
}

/** What each one was tuned for: asking and setting hold the page up while connections are made. */
const tunedFor = new WeakMap<RTCRtpSender, string>()

async function tuneSender(sender: RTCRtpSender, screen: boolean): Promise<void> {
  const { track } = sender
  const purpose = track && `${track.id} ${screen} ${track.contentHint}`
  if (!purpose || tunedFor.get(sender) === purpose) return
  const parameters = sender.getParameters() as RTCRtpSendParameters & { degradationPreference?: string }
  if (!parameters.encodings?.length) return
  if (track.kind === 'audio') {
    for (const encoding of parameters.encodings) Object.assign(encoding, { priority: 'high', networkPriority: 'high' })
  } else {
    const maxBitrate = screen ? SCREEN_MAX_BITRATE : CAMERA_MAX_BITRATE
    for (const encoding of parameters.encodings)
      Object.assign(encoding, { maxBitrate, priority: 'low', networkPriority: 'low' })
    parameters.degradationPreference = screen && track.contentHint !== 'motion' ? 'maintain-resolution' : 'balanced'
  }
  await sender.setParameters(parameters)
  tunedFor.set(sender, purpose)
}

/** The voice goes first, and writing on a screen stays readable. Never fails. */
export async function tuneSenders(
  connection: RTCPeerConnection,
  isScreen: (track: MediaStreamTrack) => boolean,
): Promise<void> {
  for (const sender of connection.getSenders()) {
    const { track } = sender
    const screen = track?.kind === 'video' && (isScreen(track) || ['detail', 'text'].includes(track.contentHint))
    await tuneSender(sender, screen).catch(() => {}) // the others are still worth it
  }
}
