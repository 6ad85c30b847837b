import { setToneAudioContext } from '@/core/ports'

let context: AudioContext | undefined

/** The shared audio output; none where the page has no audio engine. */
export function soundContext(resume = true): AudioContext | null {
  try {
    if (!context || context.state === 'closed') context = new AudioContext()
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
