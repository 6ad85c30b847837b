import { log } from '@/core/log/logger'
import { wait } from '@/core/wait'

let context: AudioContext | undefined

/** The one audio output of the shared music. Throws where the browser has none. */
export function getMusicContext(): AudioContext {
  try {
    return (context ??= new AudioContext({ latencyHint: 'playback' }))
  } catch (cause) {
    throw new Error('В этом браузере нет Web Audio', { cause })
  }
}

export function musicContextOrNull(): AudioContext | null {
  try {
    return getMusicContext()
  } catch {
    return null
  }
}

/** A browser that waits for a press answers only then. */
const ANSWER_MS = 1000

/** In a press: browsers give no sound before one. Never fails, and keeps nobody waiting for long. */
export async function unlockMusicContext(): Promise<void> {
  const output = musicContextOrNull()
  if (!output || output.state === 'running') return
  try {
    await Promise.race([output.resume(), wait(ANSWER_MS)])
  } catch (error) {
    log.warn('music', 'audio resume failed', error)
  }
}

/** Whoever wants to hear something wakes it. */
export function restMusicContext(): void {
  if (context?.state === 'running') void context.suspend().catch(() => {})
}
