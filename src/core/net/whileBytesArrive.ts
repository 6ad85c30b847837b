import type { FetchProgress } from '@/core/net/readBody'

const SILENCE_MS = 180_000

/** Runs a fetch that ends when nothing arrives for so long, three minutes as a rule, however long it takes as a whole. */
export async function whileBytesArrive<T>(
  run: (signal: AbortSignal, onProgress: FetchProgress) => Promise<T>,
  onProgress?: FetchProgress,
  silenceMs = SILENCE_MS,
): Promise<T> {
  const silence = new AbortController()
  const giveUp = () => silence.abort(new DOMException('signal timed out', 'TimeoutError'))
  let timer = setTimeout(giveUp, silenceMs)
  try {
    return await run(silence.signal, (received, total) => {
      clearTimeout(timer)
      timer = setTimeout(giveUp, silenceMs)
      onProgress?.(received, total)
    })
  } finally {
    clearTimeout(timer)
  }
}
