import { microphoneConstraints } from '@/chat/ports'
import { keepStreamIfCurrent } from '@/core/requestGeneration'
import { pickVoiceRecorderMime } from '@/media/recorder/recorderFormats'
import { repairRecording } from '@/media/transport/repairRecording'

/** The microphone, running until it is finished or discarded. */
export interface VoiceRecording {
  /** The recorded message; null when there is nothing to hear in it. */
  finish: () => Promise<File | null>
  discard: () => void
  /** Whether it leaves out what is said now. */
  rest: (rests: boolean) => void
}

/** Less than this holds no sound. */
const SHORTEST_BYTES = 500

function extensionFor(type: string, chosen: string): string {
  if (chosen !== 'bin') return chosen
  return type.includes('mp4') ? 'm4a' : 'webm'
}

/**
 * Opens the microphone and records. Null when nobody waits for it any more; rejects when there is none to use. A headset
 * whose battery is empty ends the recording by itself: `onBroken`.
 */
export async function startVoiceRecording(
  isCurrent: () => boolean,
  onBroken: () => void,
): Promise<VoiceRecording | null> {
  const constraints = await microphoneConstraints()
  if (!isCurrent()) return null
  const stream = await navigator.mediaDevices.getUserMedia(constraints)
  if (!keepStreamIfCurrent(stream, isCurrent)) return null
  const release = () => stream.getTracks().forEach((track) => track.stop())
  try {
    const { mime, ext } = pickVoiceRecorderMime()
    const recorder = new MediaRecorder(stream, mime ? { mimeType: mime } : undefined)
    const fullType = recorder.mimeType || mime || 'audio/webm'
    const type = fullType.split(';', 1)[0]!
    const chunks: Blob[] = []
    recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && chunks.push(data))
    let ending = false
    const end = () => {
      ending = true
      if (recorder.state !== 'inactive') recorder.stop()
    }
    const stopped = new Promise<void>((resolve) => {
      recorder.addEventListener('stop', () => {
        release()
        resolve()
        if (!ending) onBroken()
      })
    })
    recorder.start()
    return {
      async finish() {
        end()
        await stopped
        const recorded = repairRecording(new Uint8Array(await new Blob(chunks).arrayBuffer()))
        const voice = new File([recorded], `voice-${Date.now()}.${extensionFor(fullType, ext)}`, { type })
        return voice.size < SHORTEST_BYTES ? null : voice
      },
      discard: end,
      rest(rests) {
        if (recorder.state === 'inactive') return
        if (rests) recorder.pause()
        else recorder.resume()
      },
    }
  } catch (error) {
    release()
    throw error
  }
}
