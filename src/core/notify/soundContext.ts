import { setToneAudioContext } from '@/core/ports'

/** For sounds that need no instrument's haste. With the usual engine the processor would wake hundreds of times a second. */
const AT_EASE: AudioContextOptions = { latencyHint: 0.05 }

let context: AudioContext | undefined

/** The shared audio output; none where the page has no audio engine. */
export function soundContext(resume = true): AudioContext | null {
  try {
    if (!context || context.state === 'closed') context = new AudioContext(AT_EASE)
    if (resume && context.state === 'suspended') context.resume().catch(() => {})
    return context
  } catch {
    return null
  }
}

/** Called from gestures, after which sound may play. Answers whether it now can. */
export async function unlockAudio(): Promise<boolean> {
  const output = soundContext(false)
  if (!output) return false
  setToneAudioContext(output)
  try {
    if (output.state !== 'running') await output.resume()
  } catch {
    return false
  }
  setToneAudioContext(output)
  return output.state === 'running'
}

/** When a sound can begin. The engine works ahead, and of one that began now the first moment would be lost. */
export const soonest = ({ currentTime, baseLatency }: BaseAudioContext & { baseLatency?: number }): number =>
  currentTime + (baseLatency ?? 0)
