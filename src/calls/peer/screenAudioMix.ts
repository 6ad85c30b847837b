import { log } from '@/core/log/logger'

/** The screen's sound beside a voice of 1. */
const SCREEN_AUDIO_GAIN = 0.7
const MIX_RESUME_BUDGET_MS = 1500

interface MixedTrack {
  track: MediaStreamTrack
  close(): void
}

/** The shown screen's sound, which travels in the microphone's place. */
export interface ScreenAudioMix {
  /** The screen's own track. */
  system: MediaStreamTrack
  mix: MixedTrack
  /** The microphone inside the mix. */
  mic: MediaStreamTrack
  sender: RTCRtpSender
}

const runs = async (context: AudioContext, budgetMs: number): Promise<boolean> => {
  if (context.state === 'running') return true
  let limit: ReturnType<typeof setTimeout> | undefined
  const late = new Promise((resolve) => (limit = setTimeout(resolve, budgetMs)))
  await Promise.race([context.resume(), late])
  clearTimeout(limit)
  return (context.state as AudioContextState) === 'running'
}

/** Null when there is no audio engine for it, or when it doesn't start in time. */
export async function mixScreenAudio(
  microphone: MediaStreamTrack,
  display: MediaStreamTrack,
  makeContext: () => AudioContext,
  budgetMs = MIX_RESUME_BUDGET_MS,
): Promise<MixedTrack | null> {
  let context: AudioContext
  try {
    context = makeContext()
  } catch {
    return null
  }
  const close = () => {
    for (const track of output?.stream.getTracks() ?? []) track.stop()
    context.close().catch(() => {})
  }
  let output: MediaStreamAudioDestinationNode | undefined
  try {
    output = context.createMediaStreamDestination()
    const quieter = new GainNode(context, { gain: SCREEN_AUDIO_GAIN })
    context.createMediaStreamSource(new MediaStream([microphone])).connect(output)
    context
      .createMediaStreamSource(new MediaStream([display]))
      .connect(quieter)
      .connect(output)
    const [track] = output.stream.getAudioTracks()
    if (track && (await runs(context, budgetMs))) return { track, close }
    log.warn('webrtc', 'screen audio mix does not run', { state: context.state })
  } catch (error) {
    log.warn('webrtc', 'screen audio mix failed', error)
  }
  close()
  return null
}
